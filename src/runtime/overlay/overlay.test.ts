/*
 * Checks on a real display that creating an overlay disturbs neither the active window nor the
 * window list. A spy process appends its output to one string, which the test compares before and
 * after the overlay is created and again once it is shown.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { test } from 'node:test';
import { startTestDesktop } from '../../../test/support/desktop.ts';
import { NEEDS_DISPLAY, startDisplay } from '../../../test/support/display.ts';
import { needsLinuxTools } from '../../../test/support/tools.ts';
import { waitFor } from '../../../test/support/wait-for.ts';

const skip = NEEDS_DISPLAY.skip || needsLinuxTools('xprop').skip;

test('an overlay takes the keyboard from nobody while it opens, and no other window shows meanwhile', {
  skip,
}, async (t) => {
  using display = await startDisplay();
  // `createOverlay` reads this variable, and without it would return an ordinary window whose
  // `isCutOut` is false.
  process.env.DISPLAY = display.name;
  await using running = await startTestDesktop({ isHeadless: false });
  await using _window = await running.openWindow();

  let seen = '';
  const spy = spawn('xprop', ['-root', '-spy', '_NET_ACTIVE_WINDOW', '_NET_CLIENT_LIST']);
  t.after(() => spy.kill());
  spy.stdout.setEncoding('utf8').on('data', (text: string) => {
    seen += text;
  });
  // A first digit other than zero rules out 0x0, so the snapshot waits for a real active window.
  await waitFor('the window to be in front', () => /ACTIVE.*0x[1-9a-f][\s\S]*LIST.*0x/.test(seen));
  const before = seen;
  const overlay = await running.desktop.createOverlay('Overlay', { width: 200, height: 200 });
  assert.equal(overlay.isCutOut, true);
  assert.equal(seen, before);
  await overlay.show();
  await waitFor('the overlay to show', () => seen !== before);
});
