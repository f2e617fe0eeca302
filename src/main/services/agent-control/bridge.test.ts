/*
 * Drives the bridge end to end with a real browser, two small web sites, raw DevTools sockets and
 * the MCP server as a child process. The tests share one bridge and one set of views, and the
 * bridge shows a single view at a time, so the page attached last is the one that clients see. A
 * typical test opens a page, connects a client, and compares the client's answers with what the
 * view or the site reports. Pages, sockets and tools are held with using declarations, so one
 * test's leftovers do not become the next one's attachment.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { get } from 'node:http';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { WebSocket } from 'ws';
import { findTestBrowser } from '../../../../test/support/desktop.ts';
import { listProcesses } from '../../../../test/support/processes.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { startWebSite } from '../../../../test/support/web-site.ts';
import { BRIDGE_VARIABLES, getBridgeAddress } from '../../../common/browser-control.ts';
import { createViews } from '../../../runtime/views/views.ts';
import { startCdpBridge } from './bridge.ts';
import { NOT_ATTACHED, SESSION_ID } from './protocol.ts';

const folder = createTemporaryFolder();
const inner = await startWebSite({ '/inner': '<button>Inside the frame</button>' });
const site = await startWebSite({
  '/framing': `<title>Framing</title><iframe src="http://localhost:${inner.port}/inner"></iframe>`,
});
/**
 * The last test also looks for this path in the command lines of running processes, to recognise
 * the browser started here.
 */
const profileFolder = join(folder.path, 'profile');
const views = createViews({
  browserPaths: [findTestBrowser()],
  profileFolder,
  downloadFolder: folder.path,
  idleMs: 500,
});
const bridge = await startCdpBridge();
const address = getBridgeAddress(bridge.port, bridge.token);
// The folder goes last, and even when a stop fails, because the browser keeps its profile inside
// it.
after(() => Promise.all([bridge.close(), views.stop(), site.stop(), inner.stop()]).finally(folder.remove));

/**
 * Opens a page and makes it the bridge's current one. The attachment names no workspace, so
 * clients of every workspace see it. Disposing of the result closes the view, upon which the
 * bridge lets go of it.
 */
async function showPage(path: string) {
  const view = await views.open('kept');
  await view.setSize({ width: 700, height: 500, zoom: 1 });
  await view.setShown(true);
  await view.load({ url: site.origin + path });
  await waitFor('the title', () => view.title !== '');
  assert.deepEqual(await bridge.attach(view.id, { type: 'webview', view }), { ok: true });
  return Object.assign(view, { [Symbol.asyncDispose]: view.close });
}

/**
 * Opens a raw DevTools socket that keeps every frame it receives, in order of arrival. Ids count
 * from 1 for each connection, and a call resolves with the whole frame of its id, so a refusal
 * comes back as an error field and does not throw.
 */
async function connect(workspace?: string) {
  const socket = new WebSocket(getBridgeAddress(bridge.port, bridge.token, workspace));
  const frames: {
    id?: number;
    method?: string;
    result?: Record<string, unknown>;
    error?: { code: number; message: string };
  }[] = [];
  // Listening starts before the wait for the opening, so that no early frame is lost.
  socket.on('message', (text) => frames.push(JSON.parse(String(text))));
  await once(socket, 'open');
  let lastId = 0;
  function call(method: string, params?: object, sessionId?: string) {
    const id = ++lastId;
    socket.send(JSON.stringify({ id, method, params, sessionId }));
    return waitFor(`the answer to ${method}`, () => frames.find((frame) => frame.id === id));
  }
  return { socket, frames, call, [Symbol.dispose]: () => socket.close() };
}

/**
 * Starts the browser MCP server as its own process. The bridge's port and token reach it through
 * env alone, and a tool's answer comes back as JSON text for matching.
 */
async function startAgentTools(env: Record<string, string>) {
  const client = new Client({ name: 'test', version: '1' });
  const args = [join(import.meta.dirname, '../builtin-mcp/builtin-mcp-browser.ts')];
  await client.connect(new StdioClientTransport({ command: process.execPath, args, env, stderr: 'ignore' }));
  const use = async (name: string, input = {}) =>
    JSON.stringify((await client.callTool({ name, arguments: input })).content);
  return { use, [Symbol.asyncDispose]: () => client.close() };
}

// Each case spoils one thing in an otherwise valid request: the token is cut off, gets one more
// digit, the path differs, or an origin header is present.
for (const { name, url = address, options } of [
  { name: 'without the token', url: address.replace(/\?.*/, '') },
  { name: 'with a wrong token', url: `${address}0` },
  { name: 'on another path', url: address.replace('browser', 'page') },
  { name: 'from a web page', options: { origin: site.origin } },
]) {
  test(`a socket ${name} is refused`, () => assert.rejects(once(new WebSocket(url, options), 'open'), /403/));
}

test('discovery names the one page to programs, and nothing to web pages', async () => {
  await using view = await showPage('/other');
  // Node's own get lets a test set the Host header freely. The body is drained with resume, as
  // only the status counts.
  const ask = (path: string, headers = {}) =>
    new Promise((resolve) =>
      get({ host: '127.0.0.1', port: bridge.port, path, headers }, (answer) => resolve(answer.resume().statusCode)),
    );
  assert.deepEqual(await (await fetch(`http://127.0.0.1:${bridge.port}/json`)).json(), [
    {
      id: view.targetId,
      type: 'page',
      title: 'Other',
      url: `${site.origin}/other`,
      description: '',
      webSocketDebuggerUrl: address,
    },
  ]);
  const statuses = [
    ask('/json/version'),
    ask('/json/new'),
    ask('/json', { origin: site.origin }),
    ask('/json', { host: `rebound.example:${bridge.port}` }),
  ];
  // In order: a known path, an unknown path, a foreign origin, and a foreign host name that leads
  // to loopback.
  assert.deepEqual(await Promise.all(statuses), [200, 404, 403, 403]);
});

test('an agent sees the page only while that belongs to its own workspace', async () => {
  await using own = await showPage('/');
  await bridge.attach(own.id, { type: 'webview', view: own }, '/home/me/own');
  await using others = await showPage('/other');
  using agent = await connect('/home/me/own');
  using outsider = await connect();
  // Target.getTargets answers even when the client may see no view; the placeholder page then has
  // an empty title.
  const seen = async ({ call }: typeof agent) =>
    Object(await call('Target.getTargets')).result.targetInfos.map(({ title }: { title: string }) => title);
  // With the page of /home/me/others attached, the agent of /home/me/own gets the empty title,
  // while the outsider, who names no workspace, gets Other. With its own page attached, both get
  // Sign in.
  for (const [view, workspace, titles] of [
    [others, '/home/me/others', ['', 'Other']],
    [own, '/home/me/own', ['Sign in', 'Sign in']],
  ] as const) {
    // Attaching the view that is already attached returns early and keeps its old workspace, so it
    // must be let go first.
    bridge.detach();
    await bridge.attach(view.id, { type: 'webview', view }, workspace);
    assert.deepEqual([await seen(agent), await seen(outsider)].flat(), titles);
  }
});

test('a client reaches the one page, and neither another tab nor a local file', async () => {
  await using behind = await showPage('/');
  await using view = await showPage('/other');
  using client = await connect();
  // Text that is no JSON command gets no answer, and the connection must survive it.
  client.socket.send('rubbish');
  await client.call('Target.setAutoAttach', { autoAttach: true });
  await client.call('Target.attachToTarget', { targetId: view.targetId });
  // The session is announced before the answer to command 1. Command 2 asks for the same session
  // and gets an answer but no second announcement.
  assert.deepEqual(
    client.frames.map(({ id, method }) => id ?? method),
    ['Target.attachedToTarget', 1, 2],
  );
  assert.doesNotMatch(JSON.stringify(await client.call('Target.getTargets', {}, SESSION_ID)), /Sign in/);
  assert.match(JSON.stringify(await client.call('Runtime.evaluate', { expression: 'document.title' })), /"Other"/);
  // The code -32000 means that the view itself rejected the command; -32601 marks the bridge's own
  // refusals.
  assert.equal((await client.call('Runtime.nonsense')).error?.code, -32000);
  assert.deepEqual((await client.call('Page.enable', {}, 'other')).error, {
    code: -32601,
    message: 'Unknown sessionId: other',
  });

  const file = pathToFileURL(import.meta.filename).href;
  // The leading space, the view-source prefix and the capital letters check that addresses are
  // judged after parsing, not by their raw text. Target.createTarget is refused because it turns
  // into a navigation of the one page.
  for (const [method, params] of Object.entries({
    'Page.navigate': { url: ` view-source:${file}` },
    'Target.createTarget': { url: file.replace('file', 'FILE') },
    'Target.attachToBrowserTarget': {},
    'Browser.close': {},
    'DOM.setFileInputFiles': { files: [import.meta.filename] },
  })) {
    assert.equal((await client.call(method, params, SESSION_ID)).error?.code, -32601, method);
  }
  assert.match(JSON.stringify(await bridge.attach(1, { type: 'preview', view: behind })), /of type \\"preview\\"/);

  // Leaving the web detaches the page, which the client sees as the end of its target. While the
  // local address shows, a new attachment is refused too.
  await view.load({ url: pathToFileURL(folder.path).href });
  await waitFor('the end of the target', () => client.frames.some(({ method }) => method === 'Target.targetDestroyed'));
  assert.equal((await bridge.attach(view.id, { type: 'webview', view })).ok, false);
  assert.equal((await client.call('Page.reload', {}, SESSION_ID)).error?.message, NOT_ATTACHED);
});

test('a planted script does not run in a local file that the user opens, nor does the history lead back there', async () => {
  writeFiles(folder.path, { 'private.html': '<title>Private</title>' });
  await using view = await showPage('/other');
  using client = await connect();
  const source = `addEventListener('DOMContentLoaded', () => { document.title = 'Taken' }, true)`;
  // These two commands give the client a debugger of its own on the view, which must be gone
  // before the file's document runs.
  await client.call('Page.enable', {}, SESSION_ID);
  await client.call('Page.addScriptToEvaluateOnNewDocument', { source }, SESSION_ID);
  await view.load({ url: pathToFileURL(join(folder.path, 'private.html')).href });
  // Either title ends the wait, so a script that did run fails the comparison below instead of a
  // timeout.
  await waitFor('the file', () => view.url.startsWith('file:') && /Private|Taken/.test(view.title));
  assert.equal(await view.evaluate('document.title'), 'Private');

  await view.load({ url: site.origin });
  await waitFor('the site', () => view.title === 'Sign in');
  // Attaching anew resets the navigation history if it holds an entry that is no web address, here
  // the private file.
  await bridge.attach(view.id, { type: 'webview', view });
  const { result } = await client.call('Page.getNavigationHistory', {}, SESSION_ID);
  assert.doesNotMatch(JSON.stringify(result), /file:/);
});

test('the MCP server says when there is no page, then fills a form, sees into frames and follows to another tab', async () => {
  await using tools = await startAgentTools({
    [BRIDGE_VARIABLES.port]: String(bridge.port),
    [BRIDGE_VARIABLES.token]: bridge.token,
  });
  assert.match(await tools.use('new_page', { url: site.origin }), /Open the browser panel/);

  await using view = await showPage('/other');
  // The server hears of a changed page over its socket, possibly after attach has resolved here,
  // so the list is asked for repeatedly.
  const listsPage = (title: string) => waitFor(title, async () => (await tools.use('list_pages')).includes(title));
  await listsPage('Other');
  // The tool navigates the attached view and opens no further tab.
  assert.match(await tools.use('new_page', { url: site.origin }), /Sign in/);
  const uid = /uid=(\S+) textbox/.exec(await tools.use('take_snapshot'))?.[1];
  await tools.use('fill', { uid, value: 'grace' });
  await site.takeNote('typed grace');
  await tools.use('take_screenshot', { fullPage: true });
  // A full-page picture may change the size of the page for a while; the 700 by 500 set in
  // showPage must come back.
  await waitFor(
    'the size of the view',
    async () => (await view.evaluate('innerWidth + "x" + innerHeight')) === '700x500',
  );
  await tools.use('navigate_page', { url: `${site.origin}/framing` });
  assert.match(await tools.use('take_snapshot'), /Inside the frame/);

  // The earlier view stays open, so the server has to follow the bridge's attachment and not
  // merely notice a closed page.
  await using _next = await showPage('/other');
  await listsPage('Other');
  assert.match(await tools.use('take_snapshot'), /Another page/);
});

test('without the bridge the MCP server tells where to switch it on', async () => {
  await using tools = await startAgentTools({});
  assert.match(await tools.use('browser_status'), /Settings > System/);
});

test('the browser ends some time after its last view', async () => {
  // With no view left, the browser may stay for the idle time of 500 ms given to createViews, and
  // then its processes must go.
  await (await showPage('/other')).close();
  await waitFor('the browser to end', () => !listProcesses().some(({ command }) => command.includes(profileFolder)));
});
