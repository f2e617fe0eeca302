/*
 * Checks in a running browser that workers and audio worklets start, and that a page can write to
 * the clipboard only after a click. The tests share one local server, one temporary folder and one
 * set of views, all created before the first test and taken down after the last. Scripts are
 * passed as text and evaluated in the page, and what they resolve to is compared with the expected
 * string.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { findTestBrowser, startTestDesktop } from '../../test/support/desktop.ts';
import { startServer } from '../../test/support/site.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import type { ViewReport } from './types.ts';
import { createViews } from './views/views.ts';

// Never import Playwright here: a second client starts what the runtime has left standing.

const START = `(() => {
  const load = (source) => URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
  const worker = new Promise((resolve) => { new Worker(load('postMessage(1)')).onmessage = () => resolve('worker'); });
  const worklet = new OfflineAudioContext(1, 128, 44100).audioWorklet.addModule(load('')).then(() => 'worklet');
  const late = new Promise((resolve) => setTimeout(resolve, 15_000, 'never'));
  return Promise.race([Promise.all([worker, worklet]).then(String), late]);
})()`;
/**
 * The buttons are stacked without a margin, each 50 pixels high, so y = 25 hits the first and y =
 * 75 the second.
 */
const COPY_BUTTONS = `<body style="margin: 0"><style>button { display: block; width: 300px; height: 50px }</style>
  <button onclick="navigator.clipboard.writeText('plain')"></button>
  <button onclick="navigator.clipboard.write([new ClipboardItem({ 'text/plain': 'item' })])"></button>`;

/**
 * Only `/frame` runs START on load, and it posts the outcome to its parent, where START_IN_FRAME
 * is listening. Any other path gets the same page with an empty script.
 */
const site = await startServer(({ url }, response) => {
  const script = url === '/frame' ? `${START}.then((result) => parent.postMessage(result, '*'))` : '';
  response.setHeader('content-type', 'text/html');
  response.end(`<!doctype html><title>Page</title>${COPY_BUTTONS}<script>${script}</script>`);
});
const folder = createTemporaryFolder();
const profileFolder = `${folder.path}/profile`;
const views = createViews({ browserPaths: [findTestBrowser()], profileFolder, downloadFolder: folder.path });
// The order matters: the profile lies inside the temporary folder, so the folder goes last. With
// `finally`, a step that fails does not keep the later ones from running.
after(() => views.stop().finally(site.stop).finally(folder.remove));

/** A frame of another site has a process of its own. */
const START_IN_FRAME = `new Promise((resolve) => {
  addEventListener('message', ({ data }) => resolve(data));
  document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://localhost:${site.port}/frame' }));
})`;

async function openPage() {
  const view = await views.open('private');
  await view.load({ url: `http://127.0.0.1:${site.port}/` });
  await waitFor('the page', () => view.title === 'Page');
  return view;
}

test('workers and worklets start in a window and its frames', async () => {
  await using running = await startTestDesktop();
  await using opened = await running.openWindow();
  // A worker or worklet that stays silent yields 'never' after 15 seconds, so the comparison fails
  // instead of hanging.
  assert.equal(await opened.evaluate(START), 'worker,worklet');
  assert.equal(await opened.evaluate(START_IN_FRAME), 'worker,worklet');
});

test('workers and worklets start in an embedded view and its frames', async () => {
  const view = await openPage();
  assert.equal(await view.evaluate(START), 'worker,worklet');
  assert.equal(await view.evaluate(START_IN_FRAME), 'worker,worklet');
});

test('a copy button of a page copies, and only after a click', async () => {
  const view = await openPage();
  const copied: string[] = [];
  view.on('report', (report: ViewReport) => report.type === 'copied' && copied.push(report.value));
  // Nothing has been clicked yet. Had the write succeeded, the result would be undefined rather
  // than an error's name.
  const refusal = await view.evaluate(`navigator.clipboard.writeText('unasked').catch(({ name }) => name)`);
  assert.equal(refusal, 'NotAllowedError');
  for (const y of [25, 75]) {
    const click = { x: 100, y, modifiers: 0, button: 0, clicks: 1 };
    await view.sendInput({ kind: 'down', buttons: 1, ...click });
    await view.sendInput({ kind: 'up', buttons: 0, ...click });
  }
  // Reports arrive separately from the input calls, so the copies have to be waited for.
  await waitFor('both texts', () => copied.length === 2);
  assert.deepEqual(copied, ['plain', 'item']);
});
