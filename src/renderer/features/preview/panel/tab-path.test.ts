/*
 * Checks the relative path for tabs without a file reference: Windows paths match their workspace
 * in any case, others exactly, `proj2` is not inside `proj`, and the root `/` gives no relative
 * path.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getPreviewTabPathInfo } from './tab-path.ts';

test('a path is relative only to a workspace that holds it', () => {
  for (const [file_path, workspace, expected] of [
    ['C:\\Work\\A\\b.txt', 'c:\\work\\', 'A\\b.txt'],
    ['/home/u/proj/x', '/home/u/proj', 'x'],
    ['/home/u/proj2/x', '/home/u/proj', undefined],
    ['/home/u/Proj/x', '/home/u/proj', undefined],
    ['/x', '/', undefined],
  ] as const) {
    const { relative } = getPreviewTabPathInfo({
      content: '',
      content_type: 'code',
      metadata: { file_path, workspace },
    });
    assert.equal(relative, expected, file_path);
  }
});
