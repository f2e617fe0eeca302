import type { TeamSlot } from '../../../../common/records/team.ts';

/** The first is the leader's. Stored choices point into this list, so no theme changes it. */
export const TEAM_MEMBER_COLORS = [
  'var(--brand)',
  '#5c9ea4',
  '#b58a5e',
  '#9481bf',
  '#c07d97',
  '#6ba07e',
  '#4f8ac9',
  '#c99a4b',
];

type Member = Pick<TeamSlot, 'slot_id' | 'role'>;

export const isLeader = ({ role }: Pick<TeamSlot, 'role'>) => role === 'leader';

/** The leader, then those of the saved order, then the others as they were listed. */
export function orderTeamMembers<Item extends Member>(members: readonly Item[], order: readonly string[]): Item[] {
  const place = (member: Item) => {
    if (isLeader(member)) return -1;
    return order.includes(member.slot_id) ? order.indexOf(member.slot_id) : order.length;
  };
  return members.toSorted((a, b) => place(a) - place(b));
}

/** A member keeps its colour for as long as it is in the team. */
export function assignMemberColorIndices(members: readonly Member[], previous: Readonly<Record<string, unknown>>) {
  const indices: Record<string, number> = {};
  for (const member of members) {
    const kept = isLeader(member) ? 0 : previous[member.slot_id];
    if (typeof kept === 'number') indices[member.slot_id] = kept;
  }
  const used = new Set(Object.values(indices));
  let counter = 0;
  for (const { slot_id } of members.filter((member) => !Object.hasOwn(indices, member.slot_id))) {
    const free = used.size < TEAM_MEMBER_COLORS.length - 1 && [1, 2, 3, 4, 5, 6, 7].find((index) => !used.has(index));
    indices[slot_id] = free || ++counter % TEAM_MEMBER_COLORS.length || 1;
    used.add(indices[slot_id]);
  }
  return indices;
}
