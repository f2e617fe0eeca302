import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { CALLER_HEADER, type DesktopCaller, HOST_SECRET_HEADER } from '../../../common/backend-protocol.ts';
import { createBackendProxy, omit } from '../../base/http/backend-proxy.ts';
import { getPath } from '../../base/http/listener.ts';
import { createPageFiles } from '../../base/http/page-files.ts';
import { refuse, refuseUpgrade } from '../../base/http/refusal.ts';
import type { AccountTransport } from '../../services/account/core-session.ts';
import { isFromWindow } from './admission.ts';
import { BLANK_PATH, type OpenSite } from './site.ts';

const BACKEND_PATH = /^\/(api\/|(health|login|logout|ws)$)/;
const CALLER: DesktopCaller = 'window';
/** Who calls is for the gateway to say. */
const IDENTITY_HEADERS = ['origin', 'cookie', 'x-kestui-internal'];

export interface GatewayOptions {
  /** The folder of the built page. */
  pageFolder: string;
  /** Asked at each request; 0 while there is no backend. */
  getBackendPort(): number;
  backendSecret: string;
  /** The sockets that the host serves itself, by their paths. */
  ownSockets?: ReadonlyMap<string, (request: IncomingMessage, socket: Duplex, head: Buffer) => void>;
  transport?: AccountTransport;
}

/** The one origin of the application's windows: it serves the page, and passes their calls on to the backend. */
export function startGateway({ site, door, stop }: OpenSite, options: GatewayOptions): { stop(): Promise<void> } {
  const { transport } = options;
  const withSession = transport?.toBackendHeaders ?? ((headers) => headers);
  const proxy = createBackendProxy({
    getBackendPort: options.getBackendPort,
    toBackendHeaders: (headers) => ({
      ...withSession(omit(headers, IDENTITY_HEADERS)),
      [HOST_SECRET_HEADER]: options.backendSecret,
      [CALLER_HEADER]: CALLER,
    }),
    refuseUnreachable: (response) => refuse(response, 'BACKEND_UNAVAILABLE'),
  });
  const servePageFile = createPageFiles(options.pageFolder);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = getPath(request);
    const isForBackend = BACKEND_PATH.test(path);
    const isAdmitted = isFromWindow(request, site, isForBackend ? 'call' : 'page') && !transport?.refuses(path);
    if (isAdmitted && isForBackend) await transport?.prepare();
    if (!isAdmitted) refuse(response, 'FORBIDDEN');
    else if (isForBackend) proxy.forward(request, response);
    else if (path === BLANK_PATH) response.writeHead(200, { 'content-type': 'text/html' }).end('<!doctype html>');
    else await servePageFile(path, request, response);
  }

  // A large upload may take longer than the five minutes that Node.js allows a request.
  const server = createServer({ requestTimeout: 0 });
  door.on('connection', (socket) => server.emit('connection', socket));
  server.on('request', (request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.error('[Gateway] Failed to answer a window:', error);
      refuse(response, 'INTERNAL_ERROR');
    });
  });
  server.on('upgrade', async (request, socket, head) => {
    // A window may go away at any moment; the socket then closes, which is all that matters.
    socket.on('error', () => {});
    const serveOwn = options.ownSockets?.get(getPath(request));
    const isAdmitted = isFromWindow(request, site, 'socket') && !transport?.refuses(getPath(request));
    if (isAdmitted) await transport?.prepare();
    if (!isAdmitted) refuseUpgrade(socket, 403);
    else if (serveOwn) serveOwn(request, socket, head);
    else if (!BACKEND_PATH.test(getPath(request))) refuseUpgrade(socket, 404);
    else proxy.forwardUpgrade(request, socket, head);
  });

  return { stop: () => stop().finally(proxy.stop) };
}
