/*
 * Checks three pure helpers of this folder without a DOM: the zoom-corrected dialog size, the
 * choice of image addresses worth inspecting, and the rebuilding of a secret from an edit of its
 * dots.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSvgImageSource } from './current-color-svg.ts';
import { readMaskedEdit } from './masked-text.ts';
import { getModalStyle } from './modal-size.ts';

test('a dialog keeps its size on the screen when the window is zoomed', () => {
  assert.partialDeepStrictEqual(getModalStyle('medium', {}, 1.25), { width: '480px', height: '320px' });
  // The caller's 500 replaces the preset's width before the division, and `90vh` passes undivided.
  assert.partialDeepStrictEqual(getModalStyle('full', { width: 500 }, 1.5), { width: 333.33, height: '90vh' });
  assert.partialDeepStrictEqual(getModalStyle('small', {}, 0), { width: '400px', maxWidth: 'calc(100vw - 32px)' });
});

test('only an SVG that can be fetched is inspected for the text colour', () => {
  // The extension counts only in the path, not in a query, and the scheme check ignores case.
  const sources = ['/icons/a.SVG?v=2', '/a.svg#b', '/a.svg.png', '/a.png?b=.svg', 'DATA:image/svg+xml,a.svg', ''];
  assert.deepEqual(sources.filter(isSvgImageSource), ['/icons/a.SVG?v=2', '/a.svg#b']);
});

test('a secret follows each edit of the dots that stand for it', () => {
  // The caret stands at "|" afterwards.
  for (const [before, after, expected] of [
    ['••••', '••••e|', 'abcde'],
    ['••••', '•x|•••', 'axbcd'],
    ['••••', '•xy|•', 'axyd'],
    ['••••', '•|••', 'acd'],
    ['••••', 'new|', 'new'],
    ['••••', '|', ''],
    // An input method still composes "b".
    ['•b••', '•bb|••', 'abbcd'],
    // Dots that come back by Undo, or are pasted.
    ['••••', '••••••|', undefined],
    ['••••', '|•••••', undefined],
  ] as const) {
    // For `•xy|•` the caret is 3 and one character follows it, so the kept tail starts at 4 - 1 =
    // 3: "a" + "xy" + "d".
    const caret = after.indexOf('|');
    assert.equal(readMaskedEdit('abcd', before, after.replace('|', ''), caret), expected, `${before} to ${after}`);
  }
});
