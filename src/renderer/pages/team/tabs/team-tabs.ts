/*
 * Holds the tab state of one team and shares it through a context. Stored values give the first
 * state. The listed members are then put in order, coloured and searched for the active one, and
 * an effect writes the results back to storage. The owner of the state calls `useTeamTabsValue`,
 * and components below the provider read it with `useTeamTabs`.
 */
import { createContext, use, useCallback, useEffect, useMemo, useState } from 'react';
import type { Team } from '../../../../common/records/team.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { readStored, readStoredTexts, writeStored } from '../../../base/platform/local-storage.ts';
import { TEAM_STORAGE_PREFIXES } from '../../../state/teams/storage.ts';
import { assignMemberColorIndices, isLeader, orderTeamMembers, TEAM_MEMBER_COLORS } from '../model/members.ts';

type TeamTabsValue = ReturnType<typeof useTeamTabsValue>;

export const TeamTabsProvider = createContext<TeamTabsValue | null>(null);

export function useTeamTabs(): TeamTabsValue {
  const tabs = use(TeamTabsProvider);
  if (!tabs) throw new Error('useTeamTabs must be used within TeamTabsProvider');
  return tabs;
}

/** The order and the colours of a team's members, and which of them is active. All of it outlives the window. */
export function useTeamTabsValue({ id: team_id, assistants: listed }: Team) {
  // Read at the mount only, so another team needs a fresh mount.
  const [order, setOrder] = useState(() => readStoredTexts(TEAM_STORAGE_PREFIXES.order + team_id));
  const [chosenId, switchTab] = useState(() => readStored(TEAM_STORAGE_PREFIXES.activeSlot + team_id));
  const assistants = useMemo(() => orderTeamMembers(listed, order), [listed, order]);
  // A chosen member who is gone gives way to the first in the list, and an empty team gives an
  // empty id.
  const activeSlotId = (assistants.find(({ slot_id }) => slot_id === chosenId) ?? assistants[0])?.slot_id ?? '';
  const teammateIds = useMemo(
    () => assistants.filter((member) => !isLeader(member)).map(({ slot_id }) => slot_id),
    [assistants],
  );
  // Stored indices are read again when the members change. Anything stored that isn't a record
  // counts as no colours.
  const indices = useMemo(() => {
    const stored = parseJson(readStored(TEAM_STORAGE_PREFIXES.colors + team_id) ?? '');
    return assignMemberColorIndices(assistants, isRecord(stored) ? stored : {});
  }, [team_id, assistants]);

  useEffect(() => {
    writeStored(TEAM_STORAGE_PREFIXES.order + team_id, JSON.stringify(teammateIds));
    writeStored(TEAM_STORAGE_PREFIXES.colors + team_id, JSON.stringify(indices));
    // An empty team leaves the stored choice alone.
    if (activeSlotId) writeStored(TEAM_STORAGE_PREFIXES.activeSlot + team_id, activeSlotId);
  }, [team_id, teammateIds, indices, activeSlotId]);

  // Indices beyond the palette wrap round: with 8 colours, index 9 would take the second. An
  // unknown slot gets index 0.
  const colorOf = useCallback(
    (slotId = '') => TEAM_MEMBER_COLORS[(indices[slotId] ?? 0) % TEAM_MEMBER_COLORS.length] ?? 'var(--brand)',
    [indices],
  );
  const colorOfConversation = useCallback(
    (id: string) => colorOf(assistants.find(({ conversation_id }) => conversation_id === id)?.slot_id),
    [assistants, colorOf],
  );

  return useMemo(() => {
    function reorderAssistants(movedId: string, targetId: string): void {
      const [from, to] = [teammateIds.indexOf(movedId), teammateIds.indexOf(targetId)];
      // Moving `a` onto `c` in [a, b, c] leaves [b, c], then inserts at 2: [b, c, a]. The leader
      // isn't in `teammateIds`, so a move from or onto the leader does nothing.
      if (from >= 0 && to >= 0) setOrder(teammateIds.toSpliced(from, 1).toSpliced(to, 0, movedId));
    }
    return {
      team_id,
      assistants,
      teammateIds,
      activeSlotId,
      switchTab,
      reorderAssistants,
      colorOf,
      colorOfConversation,
    };
  }, [team_id, assistants, teammateIds, activeSlotId, colorOf, colorOfConversation]);
}
