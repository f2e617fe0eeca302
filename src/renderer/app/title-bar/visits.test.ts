/*
 * Checks how visits are recorded, with single letters as pages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NAVIGATION_HISTORY_LIMIT, recordVisit, type Visits } from './visits.ts';

// The rows all start from a, b, c with b open, and give the path, whether it replaces, and the
// expected pages and index.
for (const [name, path, isReplacement, paths, index] of [
  ['a new page drops those ahead', 'x', false, 'abx', 2],
  ['the same page is not recorded twice', 'b', false, 'abc', 1],
  ['a redirect takes the place of its page', 'x', true, 'axc', 1],
  ['a redirect to the page before leaves no twin', 'a', true, 'ac', 0],
  ['a redirect to the page ahead leaves no twin', 'c', true, 'ac', 1],
] as const) {
  test(name, () => {
    assert.deepEqual(recordVisit({ paths: [...'abc'], index: 1 }, path, isReplacement), { paths: [...paths], index });
  });
}

test('the oldest pages are forgotten', () => {
  let visits: Visits = { paths: ['/0'], index: 0 };
  for (let page = 1; page < 60; page++) visits = recordVisit(visits, `/${page}`, false);
  // Of the 60 pages /0 to /59 the last 50 remain, so the list begins at /10 and ends at index 49.
  assert.deepEqual([visits.paths[0], visits.index], ['/10', NAVIGATION_HISTORY_LIMIT - 1]);
});
