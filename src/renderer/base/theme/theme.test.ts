import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ThemeRecord } from '../../../common/records/theme.ts';
import { forceImportantDeclarations, prepareCustomCss } from './custom-css.ts';
import { BUILTIN_THEMES, resolveActiveTheme } from './engine.ts';
import { buildFontFamilyValue, clampFontSize, normalizeFontWeight } from './font-values.ts';
import { buildThemeTokenCss } from './tokens.ts';

test('an id finds its theme, a built-in one first, and light when there is none', () => {
  const own: ThemeRecord = { id: 'own', appearance: 'dark' };
  const impostor: ThemeRecord = { id: 'dark', appearance: 'light' };
  const [light, dark] = BUILTIN_THEMES;
  for (const [id, prefersDark, expected] of [
    ['own', false, own],
    ['dark', false, dark],
    ['system', true, dark],
    ['system', false, light],
    ['deleted', true, light],
  ] as const) {
    assert.equal(resolveActiveTheme(id, [...BUILTIN_THEMES, impostor, own], prefersDark), expected, id);
  }
  assert.equal(resolveActiveTheme('system', [own], true), own);
});

test('only known tokens are written, the light ones before the dark ones', () => {
  assert.equal(buildThemeTokenCss({ '--bg-base': '#123', '--other': 'red' }), ':root {\n  --bg-base: #123;\n}');
  assert.equal(
    buildThemeTokenCss({ dark: { '--fill': 'black' }, light: { '--fill': 'white' } }),
    ":root[data-theme='light'] {\n  --fill: white;\n}\n:root[data-theme='dark'] {\n  --fill: black;\n}",
  );
  assert.equal(buildThemeTokenCss({ '--other': 'red' }), undefined);
});

for (const { name, css, expected = css } of [
  { name: 'is made important', css: 'a { color: red }', expected: 'a { color: red !important }' },
  { name: 'is not made important twice', css: 'a { color: red !important; }' },
  {
    name: 'is made important inside media queries, and keeps its strings',
    css: '@media print { a { content: "a;b}"; } }',
    expected: '@media print { a { content: "a;b}" !important; } }',
  },
  { name: 'keeps its animations', css: '@keyframes a { to { top: 0 } } @-webkit-keyframes a { to { top: 0 } }' },
  { name: 'keeps its fonts and properties', css: '@font-face { src: url(a) } @property --a { inherits: false }' },
  { name: 'is left alone when it does not parse', css: 'a { color: red' },
]) {
  test(`a theme's own CSS ${name}`, () => assert.equal(forceImportantDeclarations(css), expected));
}

test('blank CSS gives no style at all', () => assert.equal(prepareCustomCss(' \n'), ''));

test('stored font settings of any shape give usable values', () => {
  assert.deepEqual([clampFontSize('code', 30), clampFontSize('app', 13.6), clampFontSize('app', '20')], [18, 14, 14]);
  assert.deepEqual([' 600 ', '350', 'bold', 600].map(normalizeFontWeight), ['600', '', '', '']);
  assert.equal(buildFontFamilyValue('code', ' A\r\n"B\\ '), '"A \\"B\\\\", monospace');
  assert.equal(buildFontFamilyValue('app', ' '), '');
});
