/*
 * Checks the pure helpers behind the browser view: echo tracking, zoom limits and the choice of
 * icon addresses. None of them needs a page or a window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSafeFavicon } from '../address.ts';
import { isForeignNavigation, NavigationEchoTracker } from './echo-tracker.ts';
import { isZoomableLocalPage, stepZoom } from './zoom.ts';

test("each of a view's last ten addresses passes as an echo once", () => {
  const tracker = new NavigationEchoTracker();
  // Recording a again moves it to the end, so k as the eleventh address pushes out b. Then b is
  // foreign, a is an echo once and foreign the second time, and k is an echo.
  for (const address of 'abcdefghijak') tracker.record(address);
  assert.deepEqual(
    [...'baak'].map((address) => isForeignNavigation(address, tracker)),
    [true, false, true, false],
  );
});

test('only local presentations zoom, and only so far', () => {
  const addresses = ['http://LOCALHOST:18888/a', 'http://localhost:3000', 'http://example.org:18888', 'nonsense'];
  assert.deepEqual(addresses.map(isZoomableLocalPage), [true, false, false, false]);
  // 1.48 + 0.08 is cut to 1.5, and 0.76 - 0.08 is raised to 0.75; a delta of 0 counts as zooming
  // out.
  assert.deepEqual([stepZoom(1, -3), stepZoom(1.48, -3), stepZoom(0.76, 0)], [1.08, 1.5, 0.75]);
});

test('a page cannot have the window call our own routes for its icon', () => {
  const icons = ['https://example.org/a.ico', 'http://127.1:13399/api/x', 'file:///a.png', '/api/x'];
  assert.deepEqual(
    icons.map((icon) => isSafeFavicon(icon, 'http://127.0.0.1:13399')),
    [true, false, false, false],
  );
});
