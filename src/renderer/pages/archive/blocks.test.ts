import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SidebarPage } from '../../../common/records/sidebar.ts';
import { buildArchivedBlocks } from './blocks.ts';

const page = (ids: string[], next_cursor?: string): SidebarPage => ({
  items: ids.map((id) => ({ type: 'team', team_id: id, name: id, updated_at: 1 })),
  has_more: next_cursor !== undefined,
  next_cursor,
});
const project = (id: string) => ({ type: 'project', project_id: id, name: id }) as const;

test('what has no project is pooled last, shows each item once, and goes on in each of its scopes', () => {
  const blocks = buildArchivedBlocks(
    [
      { scope: { type: 'pinned' }, ...page(['a'], 'p1') },
      { scope: project('web'), ...page(['b']) },
      { scope: { type: 'chats' }, ...page(['c'], 'c1') },
    ],
    { chats: page(['c', 'd'], 'c2') },
  );
  assert.deepEqual(
    blocks.map(({ rows }) => rows.map(({ name }) => name)),
    [['b'], ['a', 'c', 'd']],
  );
  assert.deepEqual(blocks[1]?.continuations, [
    { scope: 'pinned', cursor: 'p1' },
    { scope: 'chats', cursor: 'c2' },
  ]);
});
