import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import { WebSocketServer } from 'ws';
import { BRIDGE_SOCKET_PATH, getBridgeAddress } from '../../../common/browser-control.ts';
import { errorMessage } from '../../../common/values.ts';
import type { EmbeddedView, Unsubscribe, ViewDebugger } from '../../../runtime/index.ts';
import { getPath, listen } from '../../base/http/listener.ts';
import { refuseUpgrade } from '../../base/http/refusal.ts';
import { isSameToken } from '../../base/http/server.ts';
import { type Client, serveClient } from './client.ts';
import { describeTarget, describeVersion, isWebAddress } from './protocol.ts';

export type CdpBridge = Awaited<ReturnType<typeof startCdpBridge>>;
type AttachOutcome = { ok: true } | { ok: false; reason: string };

/**
 * Looks to a DevTools client like a browser with one page: the view that the window has reported last. A client that works
 * for one workspace sees it only while it belongs there: in another chat the user may be typing into it.
 */
export async function startCdpBridge() {
  const token = randomBytes(24).toString('hex');
  const server = createServer();
  const { port, stop } = await listen(server);
  const sockets = new WebSocketServer({ noServer: true });
  const clients = new Map<Client, string | null>();
  let attachment: { view: EmbeddedView; workspace?: string; listeners: Unsubscribe[] } | undefined;
  let lastWantedId: number | undefined;
  let product = 'Chrome/0.0.0.0';

  /** A web page says where it is from, or reaches us under a name of its own that it has pointed at loopback. */
  function isFromProgram({ headers: { host, origin } }: IncomingMessage): boolean {
    const isLoopback = host === `127.0.0.1:${port}` || host === `localhost:${port}`;
    return isLoopback && (origin === undefined || origin === 'devtools://devtools');
  }

  function findViewFor(workspace: string | null): EmbeddedView | undefined {
    const isOthers = workspace && attachment?.workspace && workspace !== attachment.workspace;
    return isOthers ? undefined : attachment?.view;
  }

  function discover(path: string): unknown {
    const webSocketDebuggerUrl = getBridgeAddress(port, token);
    if (path === '/json/version') return { Browser: product, 'Protocol-Version': '1.3', webSocketDebuggerUrl };
    if (path !== '/json' && path !== '/json/list') return undefined;
    const { targetId: id, type, title, url } = describeTarget(attachment?.view);
    return [{ id, type, title, url, description: '', webSocketDebuggerUrl }];
  }

  server.on('request', (request, response) => {
    if (!isFromProgram(request)) return response.writeHead(403).end('forbidden');
    // Some clients end the path with a slash.
    const record = discover(getPath(request).replace(/\/$/, ''));
    if (!record) return response.writeHead(404).end('not found');
    const body = Buffer.from(JSON.stringify(record));
    const headers = { 'Content-Type': 'application/json; charset=UTF-8', 'Content-Length': body.length };
    return response.writeHead(200, headers).end(body);
  });
  server.on('upgrade', (request, stream, head) => {
    // A client may go away at any moment; the socket then closes, which is all that matters.
    stream.on('error', () => {});
    const query = new URLSearchParams(request.url?.split('?')[1]);
    const isAdmitted =
      isFromProgram(request) && getPath(request) === BRIDGE_SOCKET_PATH && isSameToken(query.get('token') ?? '', token);
    if (!isAdmitted) return refuseUpgrade(stream, 403);
    sockets.handleUpgrade(request, stream, head, (socket) => {
      const workspace = query.get('workspace');
      const client = serveClient(socket, findViewFor(workspace), () => describeVersion(product));
      clients.set(client, workspace);
      socket.on('close', () => clients.delete(client));
    });
  });

  function show(view: EmbeddedView | undefined, workspace?: string): void {
    if (view === attachment?.view) return;
    for (const stopListening of attachment?.listeners ?? []) stopListening();
    attachment = view && {
      view,
      workspace,
      listeners: [
        view.on('closed', detach),
        // The user may open a local file or a page of the browser itself; from there a script reaches others.
        view.on('will-load', () => staysOnWeb(view) || detach()),
        view.on('report', () => staysOnWeb(view) || detach()),
      ],
    };
    for (const [client, ofWorkspace] of clients) client.follow(findViewFor(ofWorkspace));
  }

  function detach(): undefined {
    lastWantedId = undefined;
    show(undefined);
  }

  async function attach(
    id: number,
    contents?: { type: string; view?: EmbeddedView },
    workspace?: string,
  ): Promise<AttachOutcome> {
    const refuse = (reason: string): AttachOutcome => ({ ok: false, reason });
    if (!contents) return refuse(`No live webContents with id ${id}`);
    const { type, view } = contents;
    if (type !== 'webview' || !view) {
      return refuse(
        `Refusing to attach to webContents of type "${type}"; only the in-app browser webview may be exposed.`,
      );
    }
    if (!staysOnWeb(view)) return refuse('Refusing to attach to a view that shows no web page.');
    lastWantedId = id;
    if (view === attachment?.view) return { ok: true };
    try {
      // Each client gets an attachment of its own; this one shows that there can be any.
      const probe = await view.attachDebugger();
      const [version] = await Promise.all([probe.send('Browser.getVersion', {}), forgetLocalPages(probe)]).finally(
        probe.detach,
      );
      product = Object(version).product ?? product;
    } catch (error) {
      return refuse(`Could not attach debugger (DevTools open on this view will block it): ${errorMessage(error)}`);
    }
    if (lastWantedId === id && staysOnWeb(view)) show(view, workspace);
    return { ok: true };
  }

  return {
    port,
    token,
    attachedWebContentsId: () => attachment?.view.id,
    attach,
    detach,
    async close(): Promise<void> {
      detach();
      sockets.close();
      await stop();
    },
  };
}

function staysOnWeb({ url, pendingUrl = url }: EmbeddedView): boolean {
  return isWebAddress(url) && isWebAddress(pendingUrl);
}

/** A client could go back to a file that the user had open, with a script planted that runs before we let go. */
async function forgetLocalPages(probe: ViewDebugger): Promise<void> {
  const entries: { url: string }[] = Object(await probe.send('Page.getNavigationHistory', {})).entries;
  if (!entries.every(({ url }) => isWebAddress(url))) await probe.send('Page.resetNavigationHistory', {});
}
