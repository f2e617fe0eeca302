import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findUnusedFaults } from './unused.ts';

for (const [name, unused, listed, expected] of [
  ['what is listed may be unused', ['a.ts', 'b.ts one'], ['a.ts', 'b.ts one'], /^$/],
  ['a new unused file is refused', ['a.ts'], [], /^a\.ts is unused: import it/],
  ['a listed export does not excuse its neighbour', ['b.ts one', 'b.ts two'], ['b.ts one'], /^b\.ts two is unused/],
  ['an entry that found a user must leave the list', [], ['a.ts'], /^a\.ts is no longer unused: run/],
] as const) {
  test(name, () => assert.match(findUnusedFaults(unused, listed).join('\n'), expected));
}
