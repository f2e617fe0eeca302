import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addRecentWorkspace, getRecentWorkspaces } from './recent-workspaces.ts';

test('the five newest folders are remembered, each once, also after a damaged list', () => {
  let stored = '{"not": "a list"';
  const setItem = (_key: string, value: string) => {
    stored = value;
  };
  Object.defineProperty(globalThis, 'localStorage', { value: { getItem: () => stored, setItem } });

  // Seven calls name six folders: the second `/d` moves to the front and `/a` drops off the end.
  for (const path of ['/a', '/b', '/c', '/d', '/e', '/f', '/d']) addRecentWorkspace(path);
  assert.deepEqual(getRecentWorkspaces(), ['/d', '/f', '/e', '/c', '/b']);
});
