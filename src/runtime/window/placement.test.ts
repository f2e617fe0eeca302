/*
 * Checks window placement in two ways. The first test drives a real window on a display, with
 * `wmctrl` acting for the person and listing what the window manager knows. Its subtests share one
 * window, so each starts from the state that the one before left. The second test gives
 * `Placement` a browser that answers each command alike, and needs no display.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { startTestDesktop } from '../../../test/support/desktop.ts';
import { NEEDS_DISPLAY, startDisplay } from '../../../test/support/display.ts';
import { waitFor } from '../../../test/support/wait-for.ts';
import { Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import { Placement } from './placement.ts';

const wmctrl = (...args: string[]) => execFileSync('wmctrl', args, { encoding: 'utf8' });

test('a window on a real display', NEEDS_DISPLAY, async (t) => {
  using display = await startDisplay();
  process.env.DISPLAY = display.name;
  await using running = await startTestDesktop({ isHeadless: false });
  const size = { width: 1000, height: 700 };
  const { window, evaluate, record } = await running.openWindow({
    bounds: size,
    minimumSize: { width: 800, height: 600 },
    isHidden: true,
  });
  const isListed = () => wmctrl('-l').includes('Test page');
  // Asks the page itself, so a pass means that the new size has reached the page and not only
  // `normalBounds`.
  const waitForWidth = (width: number) =>
    waitFor(`a width of ${width}`, async () => (await evaluate('outerWidth')) === width);

  // The expected x of 300 centres 1000 pixels on a screen 1600 wide: (1600 - 1000) / 2. The next
  // subtest shows that width, when the window is maximised.
  await t.test('created hidden, it works unseen and is shown centred', async () => {
    assert.deepEqual([window.isVisible, wmctrl('-l'), await evaluate('document.title')], [false, '', 'Test page']);
    await window.show();
    await waitFor('the window', () => isListed() && window.isFocused);
    assert.deepEqual(window.normalBounds, { x: 300, y: 150, ...size });
  });

  await t.test('maximised by the person, it keeps that state through hiding and minimising', async () => {
    const states = record('state-changed');
    wmctrl('-r', 'Test page', '-b', 'add,maximized_vert,maximized_horz');
    await waitFor('the event', () => states.includes('maximized'));
    for (const putAway of [window.hide, window.minimize]) {
      await putAway();
      // A minimised window stays in the window manager's list, while a hidden one is withdrawn
      // from it.
      assert.equal(isListed(), putAway === window.minimize);
      await window.show();
      await waitForWidth(1600);
      assert.equal(window.state, 'maximized');
    }
    await window.restore();
    await waitForWidth(size.width);
  });

  await t.test('hidden on a screen that has gone since, it is shown where it can be seen', async () => {
    // From x = 1500 a width of 1000 reaches to 2500, so only 100 pixels of it fit on the screen.
    await window.setBounds({ x: 1500, y: 100, ...size });
    await window.hide();
    await window.show();
    await waitFor('the middle of the screen', () => window.normalBounds.x === 300 && window.normalBounds.y === 150);
  });

  await t.test('made too small, it is set back to its minimum', async () => {
    // The numbers are gravity, x, y, width and height. 300 by 200 is below the minimum, so the
    // next look asks for 800 by 600.
    wmctrl('-r', 'Test page', '-e', '0,100,100,300,200');
    await waitFor('the minimum size', () => window.normalBounds.width === 800 && window.normalBounds.height === 600);
    await waitForWidth(800);
  });

  await t.test("the frame's close button can be overruled, and else closes the last window", async () => {
    const allowClose = window.on('close', (event) => {
      event.preventDefault();
      void window.hide();
    });
    await window.setCloseGuard(true);
    wmctrl('-c', 'Test page');
    await waitFor('the window to hide', () => !window.isVisible);
    await window.show();

    // Removes the listener that prevented the close, so the second request goes through.
    allowClose();
    const allClosed = new Promise<void>((resolve) => running.desktop.on('all-windows-closed', resolve));
    wmctrl('-c', 'Test page');
    await allClosed;
    await running.openWindow();
  });
});

test('a desktop that insists on half a screen is asked once for more, and the window keeps its size for later', async () => {
  const methods: unknown[] = [];
  const count = (method: string) => methods.filter((one) => one === method).length;
  // Answers at once with 683 by 736, whatever was asked. That is narrower than the minimum of 800,
  // so the first look asks for 800 by 736; later looks find the same size again and ask no more.
  const browser = new Session((message) => {
    const { id, method } = Object(message);
    methods.push(method);
    browser.settle(id, { bounds: { left: 0, top: 32, width: 683, height: 736, windowState: 'normal' } });
  });
  const bounds = { x: 100, y: 100, width: 1000, height: 600 };
  const placement = new Placement(browser, 1, new Emitter(), { bounds, minimumSize: { width: 800, height: 600 } });
  // The constructor's timer brings the first look and the request for more room the second;
  // `lookSoon` brings the third.
  for (const looks of [2, 3]) {
    await waitFor(`look ${looks}`, () => count('Browser.getWindowBounds') >= looks);
    placement.lookSoon();
  }
  assert.deepEqual([count('Browser.setWindowBounds'), placement.normalBounds], [1, bounds]);
});
