import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fitSvgToWidth, getSvgSize, normalizeSvgForFit } from './svg-size.ts';

test('the size comes from the view box, else from width and height in pixels', () => {
  for (const [attributes, expected] of [
    ['width="100%" viewBox="0 0 300 150"', { width: 300, height: 150 }],
    ['stroke-width="2" width="120px" height="60"', { width: 120, height: 60 }],
    ['width="120"', null],
  ] as const) {
    assert.deepEqual(getSvgSize(`<svg ${attributes}><svg viewBox="0 0 1 1"/></svg>`), expected);
  }
});

test('a drawing that was fitted to its frame can still fill the viewer', () => {
  const fitted = fitSvgToWidth('<svg viewBox="0 0 300 150" style="max-width: 9px; color: red;"></svg>');
  assert.match(fitted, /color: red; max-width: min\(100%, 300px\); height: auto/);
  assert.match(
    normalizeSvgForFit(fitted),
    /style="color: red; height: auto; display: block; width: 100%; height: 100%"/,
  );
});
