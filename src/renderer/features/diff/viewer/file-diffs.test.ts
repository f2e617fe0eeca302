/*
 * Checks how a patch is cut into files, and how removed and added lines are numbered, paired and
 * marked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { markWords, pairLines, splitIntoFiles } from './file-diffs.ts';

/**
 * `--- gone` is the removed line `-- gone`: the next line does not start with `+++ `, so no file
 * begins there.
 */
const HUNK = '@@ -7,4 +7,4 @@\n keep\n-the old word\n--- gone\n+the new word\n keep\n+tail\n';

test('a diff is cut into its files, also those without a hunk or a git header', () => {
  const git = (name: string) => `diff --git a/${name} b/${name}\n`;
  const diff = `${git('a.png')}Binary files differ\n${git('b')}--- a/b\n+++ b/b\n${HUNK}--- c\n+++ c\n${HUNK}diff --git a/old b/new\nrename from old\nrename to new\n`;
  const files = splitIntoFiles(diff).map(({ path, insertions, deletions }) => `${path} +${insertions} -${deletions}`);
  assert.deepEqual(files, ['a.png +0 -0', 'b +2 -2', 'c +2 -2', 'new +0 -0']);
  assert.equal(splitIntoFiles('').length, 1);
});

test('a changed line stands beside its successor, with the changed words marked', () => {
  const lines = splitIntoFiles(HUNK)[0]?.lines.slice(1) ?? [];
  const rows = pairLines(lines).map(([before, after]) => `${before?.oldNumber ?? '-'} ${after?.newNumber ?? '-'}`);
  // `-- gone` finds no added line left, and `tail` follows a kept line, so each has an empty side.
  assert.deepEqual(rows, ['7 7', '8 8', '9 -', '10 9', '- 10']);
  const marked = lines.flatMap(markWords).flatMap(({ text, isChanged }) => (isChanged ? text : []));
  assert.deepEqual(marked, ['old', 'new']);
});
