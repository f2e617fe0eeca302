/*
 * Serves the page to browsers on other devices and forwards their permitted requests to the
 * backend under the desktop's account. A request passes the host check, the renewal of the
 * account, the path and origin checks and then the session check before it reaches the host or the
 * proxy. Sessions live in the authorization table, while a map of open connections lets a logout
 * or the periodic sweep cut those that have lost their right. The account is fixed at the start;
 * once it changes, everything issued under it ends.
 */
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { REMOTE_BRIDGE_PATH } from '../../../common/bridge/protocol.ts';
import { createBackendProxy, omit } from '../../base/http/backend-proxy.ts';
import { listen } from '../../base/http/listener.ts';
import { createPageFiles } from '../../base/http/page-files.ts';
import { refuseWith as json, refuseUpgrade } from '../../base/http/refusal.ts';
import { answerInTurn, cutWhenStalled } from '../../base/http/strangers.ts';
import { listOutsideAddresses } from '../webui/lan.ts';
import { RemoteAuthorization, SESSION_MS } from './authorization.ts';
import { isAllowedCall, isForbidden, needsSession, readText, refuse, sessionOf, setSessionCookie } from './requests.ts';

const SWEEP_MS = 1_000;
const MAX_PAIRING_BYTES = 1_024;
const MAX_CALL_BYTES = 65_536;
/**
 * Names are in lower case, as Node delivers them. What is missing here, such as cookie, origin or
 * authorization, does not reach the backend.
 */
const PASSED_HEADERS = [
  'accept',
  'content-type',
  'content-length',
  'range',
  'if-none-match',
  'if-match',
  'sec-websocket-key',
];
/**
 * In order of preference: a 192.168 address is chosen before one in 10 or 172.16 to 172.31,
 * whatever order the machine lists them in.
 */
const HOME_NETWORKS = [/^192\.168\./, /^10\.|^172\.(1[6-9]|2\d|3[01])\./];

export interface RemoteAccessOptions {
  port: number;
  staticDir: string;
  allowRemote?: boolean;
  getBackendPort(): number;
  /** Changes whenever the account does; nothing while nobody is signed in. */
  identity(): string | undefined;
  /** The headers of the account's session at the backend. */
  headers(): Record<string, string>;
  /** Renews that session when it has lapsed while the machine slept. Never rejects. */
  keepFresh(): Promise<void>;
  invoke?(name: string, data: unknown): Promise<unknown>;
  onInvalidated(): void;
}

/** Lets paired browsers work as the desktop's account. The backend sees that account, and never the browser. */
export async function startRemoteAccess(options: RemoteAccessOptions) {
  const owner = options.identity();
  if (!owner) throw new Error('Sign in to Orvel Rure before enabling remote access');
  const authorization = new RemoteAuthorization();
  /** With the session of the last request that each has carried to the backend. */
  const connections = new Map<Duplex, string | undefined>();

  // Both must hold: the same identity, and headers that can act for it. The key is looked up with
  // its capital A, so options.headers must spell it so.
  const isSameAccount = () => options.identity() === owner && 'Authorization' in options.headers();
  const hasSession = (request: IncomingMessage) => isSameAccount() && authorization.accepts(sessionOf(request));
  /** A name that somebody else controls may resolve to this machine too. */
  const isOwnHost = ({ host }: IncomingHttpHeaders) =>
    ['localhost', '127.0.0.1', ...listOutsideAddresses()].some((address) => host === `${address}:${port}`);
  // Compares with the request's own Host header, so it means something only together with
  // isOwnHost. A request without an Origin fails.
  const isOwnOrigin = ({ origin, host }: IncomingHttpHeaders) => origin === `http://${host}`;

  const servePageFile = createPageFiles(options.staticDir, { isForNetwork: true });
  const proxy = createBackendProxy({
    getBackendPort: options.getBackendPort,
    // The account's headers are added after the browser's list has been cut down. The WebSocket
    // version is written here, beside the key, because the browser's own is not passed on.
    toBackendHeaders: (headers) => ({
      ...Object.fromEntries(Object.entries(headers).filter(([name]) => PASSED_HEADERS.includes(name))),
      ...('sec-websocket-key' in headers && { 'sec-websocket-version': '13' }),
      ...options.headers(),
    }),
    toPageHeaders: (headers) => ({ ...omit(headers, ['set-cookie']), 'cache-control': 'no-store' }),
    refuseUnreachable: (response) => refuse(response, 502),
    refuseUpgrade: (socket) => socket.destroy(),
    isStillAdmitted: hasSession,
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, headers } = request;
    if (!isOwnHost(headers)) return refuse(response, 403);
    // Has to come before any session check: a lapsed account has no Authorization header, and
    // paired browsers would be turned away after a sleep.
    await options.keepFresh();
    // The URL parser resolves dot segments, also those written as %2e%2e, and decoding then undoes
    // the other escapes. A malformed escape throws and ends as 400.
    const url = new URL(request.url ?? '', `http://${headers.host}`);
    const path = decodeURIComponent(url.pathname);
    if (path.includes('\\') || path.includes('\0')) return refuse(response, 400);
    if (method !== 'GET' && method !== 'HEAD' && !isOwnOrigin(headers)) return refuse(response, 403);

    const call = `${method} ${path}`;
    // Answered without a session, so that the page can learn how it is being used before it has
    // paired.
    if (call === 'GET /api/auth/status') return json(response, 200, { remote: true, needs_setup: false });
    if (call === 'POST /api/remote/pair') return pair(request, response);
    if (!needsSession(path)) {
      response.setHeader('referrer-policy', 'no-referrer').setHeader('x-frame-options', 'DENY');
      return servePageFile(url.pathname, request, response);
    }
    if (!hasSession(request)) return refuse(response, 401, 'UNAUTHORIZED');
    // This and the next two calls must stand before isForbidden, whose pattern covers their paths
    // as well.
    if (call === `POST ${REMOTE_BRIDGE_PATH}`) return callHost(request, response);
    if (call === 'POST /logout') return logOut(request, response);
    if (call === 'POST /api/auth/refresh') return json(response, 200, { success: true });
    if (isForbidden(path)) return refuse(response, 403);
    // Ties the connection to its session, so that a logout or the sweep can cut an answer that is
    // still running.
    connections.set(request.socket, sessionOf(request));
    // What was tested, and not what was written.
    request.url = url.pathname + url.search;
    proxy.forward(request, response);
  }

  async function pair(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isSameAccount()) return refuse(response, 401);
    const text = await readText(request, MAX_PAIRING_BYTES);
    if (text === undefined) return refuse(response, 413);
    // The account is checked again because reading the body took time. A body that is not JSON
    // throws before the exchange and costs no attempt.
    const sessionId = isSameAccount() && authorization.exchange(JSON.parse(text).code);
    if (!sessionId) return refuse(response, 401);
    setSessionCookie(response, sessionId, SESSION_MS);
    json(response, 200, { success: true });
  }

  async function callHost(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const text = await readText(request, MAX_CALL_BYTES);
    if (text === undefined) return refuse(response, 413);
    const { name, data } = JSON.parse(text);
    if (!hasSession(request)) return refuse(response, 401);
    if (!options.invoke || !isAllowedCall(name, data)) return refuse(response, 403);
    const result = await options.invoke(name, data);
    // The call may outlast the session or the account, so its result is handed over only if both
    // still hold.
    if (hasSession(request)) json(response, 200, { data: result });
    else refuse(response, 401);
  }

  function logOut(request: IncomingMessage, response: ServerResponse): void {
    const sessionId = sessionOf(request);
    authorization.revoke(sessionId);
    // Unties this connection first, or the loop below would destroy the one that has to carry the
    // answer.
    connections.set(request.socket, undefined);
    for (const [socket, id] of connections) if (id === sessionId) socket.destroy();
    setSessionCookie(response, '', 0);
    json(response, 200, { success: true });
  }

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    // With the two pipes, our own listeners are one more than Node takes for a leak.
    socket.setMaxListeners(16).on('error', () => socket.destroy());
    await options.keepFresh();
    const { headers, url } = request;
    // The raw address is compared, without decoding, so only a plain /ws is upgraded.
    if (isOwnHost(headers) && isOwnOrigin(headers) && hasSession(request) && url === '/ws') {
      connections.set(socket, sessionOf(request));
      cutWhenStalled(request.socket);
      proxy.forwardUpgrade(request, socket, head);
    } else {
      refuseUpgrade(socket, 401);
    }
  }

  // Catches what no request would reveal: an account that has changed and a session that has run
  // out under an open connection.
  async function sweep(): Promise<void> {
    await options.keepFresh();
    const isInvalid = !isSameAccount();
    if (isInvalid) authorization.clear();
    for (const [socket, id] of connections) {
      // Connections without a session are left alone unless the account has changed, which ends
      // them all.
      if (isInvalid || (id !== undefined && !authorization.accepts(id))) socket.destroy();
    }
    // Called at each sweep that finds the account changed, so the callback may run more than once
    // until stop.
    if (isInvalid) options.onInvalidated();
  }

  // What goes wrong here comes from the request: a path or a body that cannot be read, or a call that fails.
  const server = createServer(
    answerInTurn((request, response) => void answer(request, response).catch(() => refuse(response, 400))),
  );
  server.on('upgrade', (request, socket, head) => void upgrade(request, socket, head));
  // Entered as soon as it opens, before any request, so that a change of account ends idle
  // connections too. The entry goes when the socket closes.
  server.on('connection', (socket) =>
    connections.set(
      socket.once('close', () => connections.delete(socket)),
      undefined,
    ),
  );
  const listener = await listen(server, options.port, options.allowRemote === true ? '0.0.0.0' : '127.0.0.1');
  // The port that was really bound, which differs from the option when that is 0.
  const { port } = listener;
  const sweeper = setInterval(() => void sweep(), SWEEP_MS).unref();

  const localUrl = `http://127.0.0.1:${port}`;
  return {
    port,
    backendPort: options.getBackendPort(),
    localUrl,
    // Looked up each time, since a laptop changes its network.
    get lanIP() {
      const addresses = listOutsideAddresses();
      return HOME_NETWORKS.flatMap((network) => addresses.filter((address) => network.test(address)))[0];
    },
    get networkUrl() {
      // Reads lanIP once, so the address tested is the address returned.
      const { lanIP } = this;
      return options.allowRemote === true && lanIP ? `http://${lanIP}:${port}` : undefined;
    },
    get url(): string {
      return this.networkUrl ?? localUrl;
    },
    issuePairing() {
      if (!isSameAccount()) throw new Error('Account changed');
      return authorization.issue();
    },
    stop(): Promise<void> {
      // No further sweep may start once the listener goes down. The proxy is stopped afterwards,
      // even if the listener fails to stop.
      clearInterval(sweeper);
      authorization.clear();
      return listener.stop().finally(proxy.stop);
    },
  };
}
