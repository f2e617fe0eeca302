/*
 * Checks the layout arithmetic on five items whose edges lie at 12, 512, 1012, 1112, 3112 and
 * 3612, so that each expected number can be worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorsInView, layOut, shiftOf, sliceAround, topCentring } from './layout.ts';

const heights = new Map(Object.entries({ a: 500, b: 500, c: 100, d: 2000, e: 500 }));
const layout = layOut([...heights.keys()], heights);

for (const [name, list, viewTop, expected] of [
  ['at the top', layout, 0, { start: 0, end: 2, spaceBefore: 12, spaceAfter: 2600 }],
  ['inside one high item', layout, 1500, { start: 3, end: 4, spaceBefore: 1112, spaceAfter: 500 }],
  ['past the end', layout, 9000, { start: 4, end: 5, spaceBefore: 3112, spaceAfter: 0 }],
  ['of an empty list', layOut([], heights), 0, { start: 0, end: 0, spaceBefore: 12, spaceAfter: 0 }],
] as const) {
  test(`a view ${name} draws what is near it`, () => assert.deepEqual(sliceAround(list, viewTop, 400), expected));
}

test('rows put in front move the view by their height, also when its first row is gone', () => {
  const anchors = anchorsInView(layout, 900, 400);
  // `b`, the first row in view, began at 512; an unmeasured row of 80 in front puts it at 592.
  assert.equal(shiftOf(layOut(['unmeasured', 'a', 'b', 'c', 'd'], heights), anchors), 80);
  // Without `b` the next anchor counts: `c` moves from 1012 to 512.
  assert.equal(shiftOf(layOut(['a', 'c', 'd'], heights), anchors), -500);
});

test('a jump centres a low item and shows the beginning of a high one', () => {
  // The item of 100 leaves 300 of the view free, half of it above: 1012 - 150 = 862.
  assert.deepEqual([topCentring(layout, 2, 400), topCentring(layout, 3, 400)], [862, 1112]);
});
