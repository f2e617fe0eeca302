import {
  Agent,
  type ClientRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
  request as sendRequest,
} from 'node:http';
import { type Duplex, pipeline } from 'node:stream';
import { refuseUpgrade as refuseWithStatus } from './refusal.ts';

/** Shorter than the backend keeps an idle connection, or a request could meet one that is just being closed. */
const IDLE_CONNECTION_MS = 4_000;
const CONNECTION_HEADERS = ['connection', 'keep-alive', 'upgrade'];

interface ProxyOptions {
  /** Asked at each request; 0 while there is no backend. */
  getBackendPort(): number;
  toBackendHeaders(headers: IncomingHttpHeaders): OutgoingHttpHeaders;
  refuseUnreachable(response: ServerResponse): void;
  toPageHeaders?(headers: IncomingHttpHeaders): IncomingHttpHeaders;
  refuseUpgrade?(socket: Duplex, status: number): void;
  /** Asked again when the backend has agreed to a socket. */
  isStillAdmitted?(request: IncomingMessage): boolean;
}

/** Streams a page's requests and sockets to wherever the backend listens now. */
export function createBackendProxy(options: ProxyOptions) {
  const { getBackendPort, toBackendHeaders, refuseUnreachable, isStillAdmitted } = options;
  const { toPageHeaders = (headers) => headers, refuseUpgrade = refuseWithStatus } = options;
  const agent = new Agent({ keepAlive: true, timeout: IDLE_CONNECTION_MS });

  function callBackend(request: IncomingMessage, extraHeaders?: OutgoingHttpHeaders): ClientRequest | undefined {
    const port = getBackendPort();
    if (!port) return undefined;
    const headers = { ...toBackendHeaders(omit(request.headers, [...CONNECTION_HEADERS, 'host'])), ...extraHeaders };
    return sendRequest({ host: '127.0.0.1', port, method: request.method, path: request.url, headers, agent });
  }

  function forward(request: IncomingMessage, response: ServerResponse): void {
    const call = callBackend(request);
    if (!call) {
      refuseUnreachable(response);
      return;
    }
    call.once('response', (answer) => {
      response.writeHead(answer.statusCode ?? 502, confine(omit(toPageHeaders(answer.headers), CONNECTION_HEADERS)));
      // An event stream may say nothing for a long time.
      if (answer.headers['content-length'] === undefined) response.flushHeaders();
      // When either side breaks off, the other is destroyed, which tells it all there is to tell.
      pipeline(answer, response, () => {});
    });
    call.on('error', () => response.headersSent || refuseUnreachable(response));
    // A window reads the answer only after it has sent everything, also when the backend has refused early.
    call.once('close', () => request.unpipe(call).resume());
    response.once('close', () => (response.writableFinished && request.complete) || call.destroy());
    request.pipe(call);
  }

  function forwardUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const call = callBackend(request, { connection: 'Upgrade', upgrade: request.headers.upgrade });
    if (!call) {
      refuseUpgrade(socket, 503);
      return;
    }
    call.once('upgrade', (answer, backend, backendHead) => {
      if (isStillAdmitted?.(request) === false) {
        backend.destroy();
        socket.destroy();
        return;
      }
      const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${value}\r\n`);
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`);
      socket.write(backendHead);
      backend.setTimeout(0).write(head);
      pipeline(socket, backend, () => {});
      pipeline(backend, socket, () => {});
    });
    call.once('response', (answer) => refuseUpgrade(socket, answer.statusCode ?? 502));
    call.on('error', () => refuseUpgrade(socket, 503));
    socket.once('close', () => call.destroy());
    call.end();
  }

  return { forward, forwardUpgrade, stop: () => agent.destroy() };
}

/**
 * The backend also serves files that an agent wrote. Shown as a document, such a file gets an origin of its own, and
 * with it neither our storage nor our calls. The browser shows no PDF in a sandbox, but keeps it apart by itself. And a
 * page at another port of the same address may load none of it: such a page would learn what a script file holds.
 */
function confine(headers: IncomingHttpHeaders): OutgoingHttpHeaders {
  const isPdf = headers['content-type'] === 'application/pdf';
  const policies = [headers['content-security-policy'] ?? [], isPdf ? [] : 'sandbox allow-scripts'].flat().join(', ');
  return {
    ...headers,
    'content-security-policy': policies,
    'cross-origin-resource-policy': 'same-origin',
    'x-content-type-options': 'nosniff',
  };
}

export function omit(headers: IncomingHttpHeaders, names: readonly string[]): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)));
}
