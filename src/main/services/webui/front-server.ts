import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createTcpServer } from 'node:net';
import { DEFAULT_WEBUI_PORT } from '../../../common/backend-protocol.ts';
import { createBackendProxy } from '../../base/http/backend-proxy.ts';
import { getPath, listen } from '../../base/http/listener.ts';
import { createPageFiles } from '../../base/http/page-files.ts';
import { refuseUpgrade, refuseWith } from '../../base/http/refusal.ts';
import { answerInTurn } from '../../base/http/strangers.ts';
import { pickLanIP } from './lan.ts';
import { isSocketUrl, routeConnection, SPLICE_BUFFER_BYTES } from './splice.ts';

const BACKEND_URL = /^\/api[/?]|^\/log(in|out)$/;
const DEFAULT_PATIENCE_MS = 10_000;

export interface WebHostOptions {
  /** The folder of the built page. */
  staticDir: string;
  port?: number;
  allowRemote?: boolean;
  /** Asked each time: after a crash the backend may come back on another port. */
  getBackendPort(): number;
  /** How long a client may take over its first line, its headers, or a body that nobody reads. */
  patienceMs?: number;
}

export type WebHostHandle = Awaited<ReturnType<typeof startWebHost>>;

/** The one door for browsers. It serves the page and passes calls on as they are: who may call is the backend's word. */
export async function startWebHost(options: WebHostOptions) {
  const { staticDir, allowRemote, getBackendPort, patienceMs = DEFAULT_PATIENCE_MS } = options;
  const internal = await startInternalServer(staticDir, getBackendPort, patienceMs);
  const listener = createTcpServer({ highWaterMark: SPLICE_BUFFER_BYTES }, (client) =>
    routeConnection(client, patienceMs, (isSocket) => (isSocket ? getBackendPort() : internal.port)),
  );
  const address = allowRemote === true ? '0.0.0.0' : '127.0.0.1';
  const { port, stop } = await listen(listener, options.port ?? DEFAULT_WEBUI_PORT, address).catch(async (error) => {
    await internal.stop();
    throw error;
  });

  const localUrl = `http://127.0.0.1:${port}`;
  return {
    port,
    backendPort: getBackendPort(),
    localUrl,
    // Looked up each time: a laptop changes its network, and right after a login it may have none yet.
    get lanIP() {
      return allowRemote === true ? pickLanIP() : undefined;
    },
    get networkUrl() {
      const { lanIP } = this;
      return lanIP && `http://${lanIP}:${port}`;
    },
    get url(): string {
      return this.networkUrl ?? localUrl;
    },
    async stop(): Promise<void> {
      await Promise.all([stop(), internal.stop()]);
    },
  };
}

async function startInternalServer(staticDir: string, getBackendPort: () => number, patienceMs: number) {
  const servePageFile = createPageFiles(staticDir, { isForNetwork: true });
  const proxy = createBackendProxy({
    getBackendPort,
    toBackendHeaders: (headers) => headers,
    refuseUnreachable: (response) => refuseWith(response, 502, { error: 'BACKEND_UNREACHABLE' }),
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.once('finish', () => {
      if (!request.complete) setTimeout(() => request.complete || request.socket.destroy(), patienceMs).unref();
    });
    if (BACKEND_URL.test(request.url ?? '')) proxy.forward(request, response);
    else await servePageFile(getPath(request), request, response.setHeader('x-frame-options', 'DENY'));
  }

  // An upload that the backend wants takes as long as it takes.
  const limits = { requestTimeout: 0, headersTimeout: patienceMs, connectionsCheckingInterval: patienceMs / 2 };
  const server = createServer(
    limits,
    answerInTurn((request, response) => {
      answer(request, response).catch((error: unknown) => {
        console.error('[WebUI] Failed to answer a browser:', error);
        refuseWith(response, 500, { error: 'INTERNAL_ERROR' });
      });
    }),
  );
  // A proxy in front of us may ask for a socket on a connection that has served pages before.
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => socket.destroy());
    if (isSocketUrl(request.url)) proxy.forwardUpgrade(request, socket, head);
    else refuseUpgrade(socket, 404);
  });
  const { port, stop } = await listen(server);
  return { port, stop: () => stop().finally(proxy.stop) };
}
