/*
 * Runs real windows in one shared browser and checks what the application, the page, its frames
 * and the person can each do. Each test opens a window of its own and works it from up to three
 * sides: `window` methods as the application, `evaluate` as a script inside the page, and
 * Playwright, through `steer`, as the person at mouse and keyboard. What the window reports is
 * recorded in arrays, and since events arrive on their own time, tests wait for a condition before
 * they compare. A window must be open before `steer` is called, for it takes the first page it
 * finds.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { startTestDesktop } from '../../../test/support/desktop.ts';
import { startServer } from '../../../test/support/site.ts';
import { waitFor } from '../../../test/support/wait-for.ts';

/**
 * `steer` connects through the address that `exposesDevtools` makes available.
 */
const running = await startTestDesktop({ exposesDevtools: true });
after(running[Symbol.asyncDispose]);

/** The newest window, for real keys, clicks and files. */
async function steer() {
  // This second connection stands beside the runtime's own, so input comes from outside, as a
  // person's would.
  const browser = await chromium.connectOverCDP(running.desktop.devtoolsAddress ?? '');
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const [page] = pages();
  assert.ok(page);
  // Or Playwright answers the browser's questions before the runtime does.
  page.on('dialog', () => {});

  // The three events must come in this order, as in a real drag. The point 300, 300 lies within
  // the 600 by 600 frame and textarea that some tests put on the page, so there the drop lands
  // inside them.
  const dropData = async (items: { mimeType: string; data: string }[], files: string[] = []) => {
    const session = await page.context().newCDPSession(page);
    const data = { items, files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
    }
  };
  // The file has to exist before the drag, because the browser is given only its path.
  const drop = (path: string) => {
    writeFileSync(path, 'x');
    return dropData([], [path]);
  };
  // The link comes in two forms, as an address to open and as plain text that a text field can
  // take in.
  const dropLink = (data: string) => dropData(['text/uri-list', 'text/plain'].map((mimeType) => ({ mimeType, data })));
  // Closing only ends this connection. The crash test relies on that, as it goes on using its
  // window afterwards.
  return { page, pages, drop, dropLink, [Symbol.asyncDispose]: () => browser.close() };
}

test('the start script calls the host, and failures reject', async () => {
  await using opened = await running.openWindow();
  const { window, evaluate } = opened;
  window.handle('echo', async (payload) => payload);
  window.handle('fail', () => Promise.reject(new Error('no luck')));

  // Each repeat has a two-byte letter, a character outside the basic plane and a NUL, 7 bytes in
  // UTF-8, so 700,000 bytes travel each way. The page compares them itself, and only the verdict
  // comes back.
  assert.equal(
    await evaluate(`host.invoke('echo', 'é😀\\0'.repeat(1e5)).then((text) => text === 'é😀\\0'.repeat(1e5))`),
    true,
  );
  // `evaluate` turns a rejection inside the page into a text that starts with "threw: ", so
  // failures are compared as values.
  assert.equal(await evaluate(`host.invoke('fail')`), 'threw: no luck');
  assert.equal(await evaluate(`host.invoke('nobody')`), 'threw: No handler for "nobody"');

  // The closing 0 gives `evaluate` a plain value to bring back, whatever `host.on` returns.
  await evaluate(`window.pushed = []; host.on('count', (count) => pushed.push(count)); 0`);
  const counts = Array.from({ length: 50 }, (_, count) => count);
  // Nothing is awaited between the sends, so the comparison fails if one of the 50 is lost,
  // overtaken or still under way when the page is next asked.
  for (const count of counts) window.send('count', count);
  assert.deepEqual(await evaluate('pushed'), counts);
});

test('no document asks in our name, and one that never stops asking is emptied', async () => {
  await using opened = await running.openWindow();
  // The runtime declines any dialog but `beforeunload`, so `confirm` returns false without anyone
  // answering.
  assert.equal(await opened.evaluate(`confirm('Your session has expired')`), false);
  await opened.evaluate(`new Promise((done) => {
    document.body.innerHTML = '<iframe src="/"></iframe>';
    document.querySelector('iframe').onload = () => done(0);
  })`);
  // The interval belongs to the frame's own window, so it ends once the frame is emptied. At one
  // alert every 10 ms, the limit of five dialogs less than a second apart is soon reached.
  await opened.evaluate(`frames[0].setInterval('alert(1)', 10)`);
  await waitFor('the frame to be emptied', () => opened.evaluate(`frames[0].location.href === 'about:blank'`));
});

test('a new start script replaces the old one at the next load', async () => {
  await using opened = await running.openWindow({ startScript: `host.invoke('ran', 'old')` });
  const runs: unknown[] = [];
  // The handler comes after the window has opened, so a run of the first script at opening isn't
  // counted.
  opened.window.handle('ran', (name) => runs.push(name));
  void opened.window.setStartScript(`host.invoke('ran', 'older')`);
  // Neither change is awaited, so `load` itself must wait until the last script is set. The ready
  // state it sends shows that the script runs while the document is still being parsed.
  void opened.window.setStartScript(`host.invoke('ran', ['new', document.readyState])`);
  // An address with a new fragment can be reached without a new document, in which case no start
  // script would run.
  await opened.window.load('/#/route');
  assert.deepEqual(runs, [['new', 'loading']]);
  assert.equal(opened.window.url, `${running.site.origin}/#/route`);
});

test('no way leads back to the page before a load', async () => {
  await using opened = await running.openWindow();
  // The browser refuses to forget it about every other time, at first.
  for (let load = 1; load <= 10; load++) {
    // The changing query makes each load a new address, which would normally add an entry to the
    // history.
    await opened.window.load(`/?${load}`);
    // A length of 1 means that only the present page is left. It's waited for, since it need not
    // hold yet when `load` resolves.
    await waitFor('the former page to be forgotten', async () => (await opened.evaluate('history.length')) === 1);
  }
});

test('frames get neither the start script nor the binding, and other ports no cookie', async () => {
  const cookies: unknown[] = [];
  using foreign = await startServer((request, response) => {
    cookies.push(request.headers.cookie);
    response.setHeader('content-type', 'text/html');
    // `typeof` gives 'undefined' for a name that doesn't exist, where reading it would throw and
    // send no message.
    response.end(`<script>parent.postMessage([typeof marker, typeof __runtimePost], '*')</script>`);
  });
  await using opened = await running.openWindow({ startScript: 'window.marker = 1' });
  // The listener is set before the frame is added, so its message can't be missed.
  const seen = await opened.evaluate(`new Promise((resolve) => {
    onmessage = (event) => resolve(event.data);
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://127.0.0.1:${foreign.port}' }));
  })`);
  assert.deepEqual(seen, ['undefined', 'undefined']);
  assert.deepEqual(cookies, [undefined]);
  // The page's own scripts can't read the site's cookie either.
  assert.equal(await opened.evaluate('document.cookie'), '');
});

test('links out of the site are reported and not loaded', async () => {
  await using opened = await running.openWindow();
  await using steering = await steer();
  const links = opened.record('external-link');
  // The links differ in how they could slip through: b opens a new window and hides its click from
  // listeners further up, e has no address to inspect before its script runs, and d has a scheme
  // that must not be reported.
  await opened.evaluate(`document.body.innerHTML = \`
    <a href="https://a.example/">a</a> <a href="https://b.example/" target="_blank" onclick="event.stopPropagation()">b</a>
    <a href="mailto:c@example.com">c</a> <a href="ssh://d.example">d</a> <p onclick="window.open('https://e.example/')">e</p>
    <a href="/api/file.html">x</a>\``);
  for (const name of 'xabcde') await steering.page.getByText(name, { exact: true }).click({ noWaitAfter: true });
  // Here the browser is sent away without any click in the page. The refusal makes `goto` reject,
  // which is expected.
  await steering.page.goto('https://f.example/').catch(() => 'refused');

  // With "at least", a surplus link shows up in the comparison below instead of as a timeout. The
  // links x and d must be missing from it.
  await waitFor('the links', () => links.length >= 5);
  const expected = ['https://a.example/', 'https://b.example/', 'mailto:c@example.com', 'https://e.example/'];
  assert.deepEqual(links, [...expected, 'https://f.example/']);
  assert.equal(await opened.evaluate('document.title'), 'Test page');
  // Neither `target="_blank"` nor `window.open` may have left a second page behind.
  assert.equal(steering.pages().length, 1);
  await assert.rejects(opened.window.load('https://g.example/'), /not a page of/);
});

test("the page sees keys first, and then the browser's shortcuts are cancelled but editing is not", async () => {
  await using opened = await running.openWindow();
  await using steering = await steer();
  const shortcuts = opened.record('shortcut');
  // The page keeps the event itself along with its state at that moment, so the state can be read
  // again once all listeners have run. Stopping the propagation checks that the runtime still gets
  // its turn.
  await opened.evaluate(`window.keys = []; document.onkeydown = (event) => {
    if (event.key !== 'Control') keys.push([event, event.defaultPrevented]);
    event.stopPropagation();
  }; 0`);
  for (const key of ['Control+p', 'Control+c', 'F5', 'a']) await steering.page.keyboard.press(key);

  // False and then true means that the page came first and the shortcut was cancelled after it.
  // Copying and plain typing stay false.
  assert.deepEqual(
    await opened.evaluate('keys.map(([event, before]) => [event.key, before, event.defaultPrevented])'),
    [
      ['p', false, true],
      ['c', false, false],
      ['F5', false, true],
      ['a', false, false],
    ],
  );
  assert.ok(shortcuts.some(({ key, control }) => key === 'p' && control));
});

// Without `allow-same-origin` the frame's origin is opaque, and both kinds must behave alike.
for (const sandbox of ['allow-scripts', 'allow-scripts allow-same-origin']) {
  test(`a frame with "${sandbox}" opens no dropped file, and its browser's shortcuts reach the page`, async () => {
    using foreign = await startServer((_request, response) => {
      response.setHeader('content-type', 'text/html');
      // A handler that returns false cancels the key, so the frame claims Control+K for itself.
      response.end(`<input autofocus><script>onkeydown = (event) => event.key !== 'k';
        onload = () => parent.postMessage('loaded', '*')</script>`);
    });
    await using opened = await running.openWindow();
    await using steering = await steer();
    // The promise resolves on the frame's message, so nothing is dropped or typed before it has
    // loaded. Its result is replaced by 0, as an event is no value to bring back.
    await opened.evaluate(`new Promise((resolve) => {
      onmessage = resolve;
      window.keys = [];
      onkeydown = ({ key, ctrlKey, target }) => keys.push([key, ctrlKey, target.tagName].join());
      const frame = { width: 600, height: 600, sandbox: '${sandbox}', src: 'http://127.0.0.1:${foreign.port}' };
      document.body.replaceChildren(Object.assign(document.createElement('iframe'), frame));
    }).then(() => 0)`);
    await steering.drop(join(running.folder, 'dropped.txt'));
    // If the dropped file had replaced the frame's document, there would be no input to click.
    await steering.page.frameLocator('iframe').locator('input').click();
    for (const key of ['a', 'Control+a', 'Control+k', 'Control+w', 'F5']) {
      await steering.page.keyboard.press(key);
    }
    // F5 is pressed last, so its arrival means that the earlier keys have had their chance.
    await waitFor('the last key', () => opened.evaluate(`keys.includes('F5,false,IFRAME')`));
    // The letter and Control+A stay with the input and Control+K was claimed by the frame, so two
    // of the five are left. Their target is the frame's element, since the page hears them there.
    assert.deepEqual(await opened.evaluate('keys'), ['w,true,IFRAME', 'F5,false,IFRAME']);
    assert.equal(steering.pages().length, 1);
  });
}

test('a dropped link goes into a text, and is kept from the browser beside it', async () => {
  await using opened = await running.openWindow();
  await using steering = await steer();
  const link = `${running.site.origin}/dropped`;
  // The timeout puts the check after all listeners of the event, so it sees a cancellation by a
  // later one too.
  await opened.evaluate(`window.isKept = new Promise((resolve) => {
    ondragover = (event) => setTimeout(() => resolve(event.defaultPrevented));
  }); 0`);
  await steering.dropLink(link);
  assert.equal(await opened.evaluate('isKept'), true);

  // The textarea now covers the drop point, where the same link must be inserted, not held back.
  await opened.evaluate(`document.body.innerHTML = '<textarea style="width: 600px; height: 600px"></textarea>'; 0`);
  await steering.dropLink(link);
  await waitFor('the link', () => opened.evaluate(`document.querySelector('textarea').value === '${link}'`));
});

test('a file from disk has a path, one made by the page has none', async () => {
  await using opened = await running.openWindow();
  await using steering = await steer();
  const path = join(running.folder, 'dropped ü.txt');
  // A page receives a drop only if it has cancelled the `dragover` before it.
  await opened.evaluate(`window.dropped = new Promise((resolve) => {
    ondragover = (event) => event.preventDefault();
    ondrop = (event) => resolve(event.dataTransfer.files[0]);
  }); 0`);
  await steering.drop(path);
  // The space and the umlaut in the name show that the path arrives unaltered.
  assert.equal(await opened.evaluate('dropped.then(host.getPathForFile)'), path);
  assert.equal(await opened.evaluate(`host.getPathForFile(new File(['x'], 'made.txt'))`), '');
});

test('a permission is granted or denied, never asked for', async () => {
  await using opened = await running.openWindow();
  const states = await opened.evaluate(`Promise.all(['microphone', 'camera', 'geolocation', 'notifications']
    .map(async (name) => (await navigator.permissions.query({ name })).state))`);
  assert.deepEqual(states, ['granted', 'denied', 'denied', 'denied']);

  await using steering = await steer();
  // The click gives the page the focus and a person's gesture, which browsers may demand before a
  // page writes to the clipboard.
  await steering.page.mouse.click(300, 300);
  assert.equal(await opened.evaluate(`navigator.clipboard.writeText('copied').then(() => 'done')`), 'done');
  assert.match(String(await opened.evaluate('navigator.clipboard.readText()')), /denied/);
});

test('zoom changes the layout, outlasts a load, and shows in the picture', async () => {
  await using opened = await running.openWindow();
  await opened.window.setZoom(1.25);
  await opened.window.reload();
  // The window is 1000 pixels wide, and 1000 / 1.25 leaves 800 for the layout. As this follows a
  // reload, the factor must have outlasted it.
  await waitFor('the zoomed layout', async () => (await opened.evaluate('innerWidth')) === 800);
  // Bytes 1 to 3 of a PNG file spell its name; the byte before them is no ASCII.
  assert.equal(Buffer.from(await opened.window.captureScreenshot()).toString('latin1', 1, 4), 'PNG');
  await opened.window.setZoom(1);
  await waitFor('the plain layout', async () => (await opened.evaluate('innerWidth')) === 1000);
});

test('a guarded close can be cancelled, also after a reload, which is no close', async () => {
  await using opened = await running.openWindow();
  await using steering = await steer();
  const { window } = opened;
  const [loads, closes] = [opened.record('load-finished'), opened.record('close')];
  // `on` returns the function that removes the listener, so calling `allowClose` ends the
  // objection.
  const allowClose = window.on('close', (event) => event.preventDefault());
  await window.setCloseGuard(true);
  await window.reload();
  // The timeout lets `evaluate` get its answer before the page goes away.
  await opened.evaluate('setTimeout(() => location.reload())');
  await waitFor("the page's own reload", () => loads.length === 2);
  await steering.page.reload();
  await waitFor("the browser's reload", () => loads.length === 3);
  // One more trip to the page leaves time for a late close event before the count.
  await opened.evaluate('0');
  assert.equal(closes.length, 0);

  // This way of closing asks the page first, as when the person closes the window, so the guard
  // gets to raise its question.
  await steering.page.close({ runBeforeUnload: true });
  await waitFor('the close to be asked for', () => closes.length === 1);
  // The listener still objects, so this resolves without closing, and the page can do the sum
  // below.
  await window.close();
  assert.equal(await opened.evaluate('1 + 1'), 2);

  allowClose();
  await window.close();
  assert.ok(window.isClosed);
  // Actions resolve quietly on a closed window, but a screenshot has to reject, as there is no
  // picture to return.
  await window.maximize();
  await assert.rejects(window.captureScreenshot());
});

test('a window that is still loading is not taken for a stuck one', async () => {
  const window = await running.desktop.createWindow({ title: 'Test', bounds: { x: 0, y: 0, width: 800, height: 600 } });
  const isLoaded = window.load('/').then(() => true);
  const answers: Promise<boolean>[] = [];
  // A new question goes out about every 5 ms until the load is done, so some are likely to meet
  // the moment when the page is replaced. Such a question fails, which counts as a sign of life.
  // True would mean that the window had been ended.
  do answers.push(window.endIfStuck(60_000));
  while (!(await Promise.race([isLoaded, delay(5, false)])));
  assert.ok(!(await Promise.all(answers)).includes(true));
  await window.close();
});

test('errors, a failed load and a crash are told, and a load brings the page back', async () => {
  await using opened = await running.openWindow();
  const { window, evaluate, record } = opened;
  const [errors, failures, deaths] = [record('console-error'), record('load-failed'), record('page-gone')];
  // Thrown from a timeout, the error goes uncaught in the page instead of becoming the result of
  // `evaluate`.
  await evaluate('setTimeout(() => missing())');
  assert.match((await waitFor('the error', () => errors[0])).message, /ReferenceError: missing/);

  await assert.rejects(window.load('/missing.html'), /Could not load/);
  assert.equal(failures[0]?.validatedURL, `${running.site.origin}/missing.html`);
  await window.load('/');
  {
    await using steering = await steer();
    const session = await steering.page.context().newCDPSession(steering.page);
    // The command isn't awaited, since the page it kills may never answer it.
    void session.send('Page.crash').catch(() => 'the page cannot answer');
    await waitFor('the crash', () => deaths[0]);
  }
  // Both calls must resolve although the page is dead. The script set here has to run after the
  // reload, which first revives the page.
  await window.setZoom(1);
  await window.setStartScript(`host.invoke('ran')`);
  const hasRun = new Promise((resolve) => window.handle('ran', resolve));
  await window.reload();
  await hasRun;
});

test('a page that hangs is reported', async () => {
  await using opened = await running.openWindow();
  const hangs = opened.record('unresponsive');
  // This never returns, so it can't be awaited. The report takes two probes 5 seconds apart, one
  // that gets no answer and one that notices, thus about 5 to 10 seconds.
  void opened.evaluate('for (;;);');
  await waitFor('the report', () => hangs.length === 1);
});
