/*
 * Checks that `mayBeProgram` picks exactly the programs from a mixed list, including names with
 * trailing dots, a trailing slash or no extension.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mayBeProgram } from './program-files.ts';

test('programs are told from documents, however their names are disguised', () => {
  const programs = ['/w/report.pdf.desktop', 'C:\\w\\Setup.EXE', 'C:\\w\\run.bat. ', '/w/v1.2/tool', '/w/Notes.app/'];
  const documents = ['/w/report.pdf', '/w/app.js/notes.md', 'src/main.ts'];
  assert.deepEqual([...programs, ...documents].filter(mayBeProgram), programs);
});
