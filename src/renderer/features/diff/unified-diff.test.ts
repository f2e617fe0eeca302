/*
 * Checks that patch text, whether written by git, by the `diff` package or by `diffTexts`, becomes
 * an item with the right path and counts. `summarize` folds an item into one string, so one
 * comparison covers path, name and both counts. The last test joins items by path and splits the
 * joined patch again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPatch } from 'diff';
import { diffTexts, type FileDiffItem, joinByPath, parseUnifiedDiff } from './unified-diff.ts';
import { splitIntoFiles } from './viewer/file-diffs.ts';

const summarize = (item: FileDiffItem) => `${item.fullPath} ${item.file_name} +${item.insertions} -${item.deletions}`;

test('a diff names its file and counts its lines', () => {
  // In the third case `--- note` and `+++i` stand inside a hunk, so they count as one removed and
  // one added line. The fourth has no headers at all and takes the fallback path.
  for (const [diff, expected] of [
    [
      'diff --git a/src/a.ts b/src/a.ts\nindex 1..2\n--- a/src/a.ts\n+++ b/src/a.ts\n@@ -1 +1 @@\n-a\n+b\n\\ No newline',
      'src/a.ts a.ts +1 -1',
    ],
    ['Index: C:\\w\\a.ts\n====\n--- a.ts\n+++ a.ts\n@@ -0,0 +1,2 @@\n+a\n+b\n', 'C:\\w\\a.ts a.ts +2 -0'],
    ['--- a/q.sql\t\n+++ b/q.sql\t\n@@ -1,2 +1,2 @@\n--- note\n+++i\n keep', 'q.sql q.sql +1 -1'],
    ['+a\n-b\n-c', 'dir/given given +1 -2'],
  ] as const) {
    assert.equal(summarize(parseUnifiedDiff(diff, 'dir/given')), expected);
  }
  assert.equal(parseUnifiedDiff('').file_name, 'Unknown file');
});

test('a file is found again whatever letters its path has', () => {
  for (const path of [
    '/w/Große Übung/straße.md',
    'C:\\w\\303\\a.ts',
    '/w/گزارش.md',
    '/w/say "hi".txt',
    '/w/plain.ts',
  ]) {
    assert.equal(parseUnifiedDiff(createPatch(path, 'a\n', 'b\n')).fullPath, path);
  }
  // Git writes `ü` as its two UTF-8 bytes in octal, which must be decoded together to give one
  // letter.
  const fromGit =
    'diff --git "a/\\303\\274.md" "b/\\303\\274.md"\n--- "a/\\303\\274.md"\n+++ "b/\\303\\274.md"\n@@ -1 +1 @@\n-a\n+b';
  assert.equal(parseUnifiedDiff(fromGit).fullPath, 'ü.md');
});

test('two texts are compared under the whole path, also when they are long and share nothing', () => {
  assert.equal(summarize(diffTexts('/w/a.md', '---\na\n', 'a\nb\n')), '/w/a.md a.md +1 -1');
  const long = (word: string) => Array.from({ length: 30_000 }, (_, index) => `${word}${index}\n`).join('');
  assert.equal(summarize(diffTexts('a', long('old'), long('new'))), 'a a +30000 -30000');
});

test('a file that was changed twice keeps its place and shows both changes', () => {
  const items = [diffTexts('a', '1\n2\n', ''), diffTexts('b', '', '1\n'), diffTexts('a', '', '3\n')];
  const files = joinByPath(items);
  assert.deepEqual(files.map(summarize), ['a a +1 -2', 'b b +1 -0']);
  const shown = files[0]?.lines.flatMap(({ kind, text }) => (kind === 'hunk' ? [] : text));
  assert.deepEqual(shown, ['-1', '-2', '+3']);
  // The joined patch keeps both changes apart: two removals first, then one addition.
  assert.deepEqual(
    splitIntoFiles(files[0]?.diff ?? '').map(({ insertions, deletions }) => [insertions, deletions]),
    [
      [0, 2],
      [1, 0],
    ],
  );
});
