/*
 * Checks that names in contents links lead to the right heading.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findHeading } from './headings.ts';

test('a contents link finds its heading, also the second of that name', () => {
  const titles = ['Install', 'What’s new?', 'API: `run()` & more', 'Install', 'Größe'];
  // The dropped `&` leaves two blanks, hence the double hyphen.
  const names = ['install', 'whats-new', 'api-run--more', 'install-1', 'größe', 'none'];
  assert.deepEqual(
    names.map((name) => findHeading(titles, name)),
    [0, 1, 2, 3, 4, -1],
  );
});
