import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assignMemberColorIndices, orderTeamMembers } from './members.ts';

const membersOf = (ids: string) =>
  [...ids].map((slot_id) => ({ slot_id, role: slot_id === 'L' ? 'leader' : 'teammate' }) as const);

test('the leader comes first, then the saved order, then newcomers', () => {
  const ordered = orderTeamMembers(membersOf('abLc'), ['c', 'x', 'a', 'L']);
  assert.equal(ordered.map(({ slot_id }) => slot_id).join(''), 'Lcab');
});

test('members keep their colours, and newcomers take the free ones before any is used twice', () => {
  assert.deepEqual(assignMemberColorIndices(membersOf('Lab'), { L: 4, b: 1, gone: 2 }), { L: 0, b: 1, a: 2 });
  assert.equal(Object.values(assignMemberColorIndices(membersOf('Labcdefghijklmno'), {})).join(''), '0123456123456711');
});
