/*
 * Checks how a file is classed from its name and media type, with odd casing, parameters and line
 * references among the cases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { artifactFileExtension, isTextArtifactVersion } from './versions.ts';

test('a version is read as text by its type or its name, but an office document never', () => {
  for (const [file_name, mime_type, expected] of [
    ['a', 'Application/LD+JSON; charset=utf-8', true],
    ['a.TSV', 'application/octet-stream', true],
    ['a.docx', 'text/plain', false],
    ['a', 'application/vnd.openxmlformats-officedocument.theme+xml', false],
    ['a.pdf', 'application/pdf', false],
  ] as const) {
    // The name and type serve as the failure message, which shows the row that broke.
    assert.equal(isTextArtifactVersion({ file_name, mime_type }), expected, file_name + mime_type);
  }
});

test('an extension is found ahead of a line reference, and only in the name', () => {
  // The third has its dot in a folder name, the fourth has nothing before the dot, and the last
  // nothing after it.
  const names = ['a.TS:12:3', 'a.md#L3-L9', 'v1.2\\notes', '.env', 'a.'];
  assert.deepEqual(names.map(artifactFileExtension), ['ts', 'md', '', '', '']);
});
