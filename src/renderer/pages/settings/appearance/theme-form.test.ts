/*
 * Guards the way from the editor's form to a stored theme and back, and the picking of colours for
 * a card.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareCustomCss } from '../../../base/theme/custom-css.ts';
import { readPreviewColors, type ThemeForm, toThemeForm, toThemeRecord } from './theme-form.ts';

const form: ThemeForm = {
  name: 'Sea',
  appearance: 'dark',
  css: 'aside { background: url("x.png") }\n',
  background: 'data:image/webp;base64,AAAA',
};

test('a background is part of the applied CSS, but never of the text that the user edits', () => {
  const theme = toThemeRecord(form, undefined);
  assert.match(prepareCustomCss(theme.css ?? ''), /base64,AAAA"\) center \/ cover !important/);
  assert.deepEqual(toThemeForm(theme), form);
  // The former record still has the picture in its CSS, which must not come back.
  assert.equal(toThemeRecord({ ...form, background: undefined }, theme).css, form.css);
});

test('an edited theme keeps its id, its age and the fields that the editor does not know', () => {
  const former = { ...toThemeRecord(form, undefined, 1), tokens: { '--primary': 'red' } };
  // Fixed times stand in for the clock: made at 1, edited at 2, and only updated_at moves.
  assert.deepEqual(toThemeRecord({ ...form, name: ' Lake ' }, former, 2), { ...former, name: 'Lake', updated_at: 2 });
});

test('a card takes only the colours that themes may set', () => {
  // --row-height is a well-formed variable but no theme token; !important must not end up in a
  // value.
  const css = ':root { --primary: #08f !important; --row-height: 9px; --bg-1:rgb(1 2 3)}';
  assert.deepEqual(readPreviewColors(css), { '--primary': '#08f', '--bg-1': 'rgb(1 2 3)' });
});
