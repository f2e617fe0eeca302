import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSvgImageSource } from './current-color-svg.ts';
import { getModalStyle } from './modal-size.ts';

test('a dialog keeps its size on the screen when the window is zoomed', () => {
  assert.partialDeepStrictEqual(getModalStyle('medium', {}, 1.25), { width: '480px', height: '320px' });
  assert.partialDeepStrictEqual(getModalStyle('full', { width: 500 }, 1.5), { width: 333.33, height: '90vh' });
  assert.partialDeepStrictEqual(getModalStyle('small', {}, 0), { width: '400px', maxWidth: 'calc(100vw - 32px)' });
});

test('only an SVG that can be fetched is inspected for the text colour', () => {
  const sources = ['/icons/a.SVG?v=2', '/a.svg#b', '/a.svg.png', '/a.png?b=.svg', 'DATA:image/svg+xml,a.svg', ''];
  assert.deepEqual(sources.filter(isSvgImageSource), ['/icons/a.SVG?v=2', '/a.svg#b']);
});
