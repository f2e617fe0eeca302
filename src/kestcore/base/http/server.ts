import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { hasErrorCode } from '../../../common/values.ts';
import { ApiError, DISK_MESSAGES, findDiskFailure } from '../errors.ts';
import { StartupError } from '../process/startup-error.ts';
import { admit, type Credentials, identifyVisitor } from './caller.ts';
import { RawAnswer, type Route, sendJson } from './route.ts';
import { createRouter } from './router.ts';
import { upgradeSocket } from './socket.ts';

// An import would read every export of the module, and with `WebSocket` load a whole HTTP client at each start.
const { createServer } = process.getBuiltinModule('node:http');

const ORIGIN = 'http://127.0.0.1';
// After a crash the host asks for the old port, which the system may hold a little longer.
const BIND_PATIENCE_MS = 3_000;
const BIND_PAUSE_MS = 100;
// The front server joins anybody's connection to us. This long a stranger may take over a request, or stay silent.
const STRANGER_PATIENCE_MS = 10_000;
const LIMITS = {
  // An upload takes as long as it takes, and an idle connection must not close just as the gateway reuses it.
  requestTimeout: 0,
  keepAliveTimeout: 0,
  headersTimeout: STRANGER_PATIENCE_MS,
  connectionsCheckingInterval: STRANGER_PATIENCE_MS / 2,
};

export interface ServerOptions extends Credentials {
  port: number;
  routes: readonly Route[];
  /** Puts what a request has changed out of a power cut's reach, before its sender reads that it is done. */
  keepChanges(): void;
  /** Told of every failure that is a bug or a broken machine rather than an answer. */
  onUnexpectedError(error: unknown): void;
}

export async function startServer(options: ServerOptions) {
  const findRoute = createRouter(options.routes);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = URL.parse(ORIGIN + request.url);
    if (!url) throw new ApiError('BAD_REQUEST', 'The address cannot be read');
    const visitor = identifyVisitor(request.headers, options);
    const { caller } = visitor;
    request.socket.setTimeout(0);
    if (caller === 'anonymous') limitStranger(request, response);
    const match = findRoute(request.method ?? '', url.pathname);
    // A browser would go on using the connection for other things, and the front server has joined it to us for good.
    if (match?.route.serveSocket) response.setHeader('connection', 'close');
    admit(visitor, match?.route ?? { path: url.pathname, access: 'user' });
    if (!match) throw new ApiError('NOT_FOUND', `There is no ${request.method} ${url.pathname}`);

    const departure = new AbortController();
    response.once('close', () => response.writableFinished || departure.abort());
    const result = await match.route.run({ caller, signal: departure.signal, request }, url, match.params);
    if (request.method !== 'GET') options.keepChanges();
    if (result instanceof RawAnswer) await result.write(response);
    else sendJson(response, 200, { data: result ?? null });
  }

  function answerFailure(request: IncomingMessage, response: ServerResponse, error: unknown): void {
    const hasCallerLeft = response.destroyed || request.socket.destroyed;
    if (!(error instanceof ApiError) && !hasCallerLeft) {
      console.error(`[http] ${request.method} ${request.url?.split('?')[0]} failed:`, error);
      options.onUnexpectedError(error);
    }
    if (hasCallerLeft || response.headersSent) {
      response.destroy();
      return;
    }
    const failure = error instanceof ApiError ? error : explainUnexpected(error);
    request.resume();
    sendJson(response, failure.status, { code: failure.code, error: failure.message, details: failure.details });
  }

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const serve = findRoute('GET', request.url?.split('?')[0] ?? '')?.route.serveSocket;
    if (serve) await upgradeSocket({ request, socket, head }, identifyVisitor(request.headers, options), serve);
    else socket.destroy();
  }

  const server = createServer(LIMITS, (request, response) => {
    answer(request, response).catch((error: unknown) => answerFailure(request, response, error));
  });
  server.on('upgrade', (request, socket, head) => {
    upgrade(request, socket, head).catch((error: unknown) => {
      console.error('[http] A socket could not be accepted:', error);
      socket.destroy();
    });
  });
  const port = await listen(server, options.port);

  function stop(): void {
    server.close();
    server.closeAllConnections();
  }
  return { port, stop };
}

/** The answer may take its time, as that of an agent's tool does; the request and the pause after it may not. */
function limitStranger(request: IncomingMessage, response: ServerResponse): void {
  const { socket } = request;
  setTimeout(() => request.complete || socket.destroy(), STRANGER_PATIENCE_MS).unref();
  response.once('finish', () => socket.setTimeout(STRANGER_PATIENCE_MS));
}

/** On the wanted port, or on a free one when another program has taken it for good. */
async function listen(server: Server, wantedPort: number): Promise<number> {
  const deadline = Date.now() + BIND_PATIENCE_MS;
  let port = wantedPort;
  for (;;) {
    try {
      await once(server.listen(port, '127.0.0.1'), 'listening');
      const address = server.address();
      return typeof address === 'object' && address ? address.port : port;
    } catch (error) {
      if (!hasErrorCode(error, 'EADDRINUSE') || port === 0) {
        throw new StartupError('BOOTSTRAP_SERVER_FAILED', 'server.bind', error);
      }
      if (Date.now() > deadline) port = 0;
      else await delay(BIND_PAUSE_MS);
    }
  }
}

function explainUnexpected(error: unknown): ApiError {
  const code = findDiskFailure(error);
  return code ? new ApiError(code, DISK_MESSAGES[code]) : new ApiError('INTERNAL_ERROR', 'The backend met an error');
}
