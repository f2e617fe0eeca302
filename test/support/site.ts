/*
 * Starts small HTTP servers on the loopback address, and the real gateway in front of one of them.
 * `startTestSite` writes a page folder, starts the backend and then the gateway, and gives back
 * all the parts so that a test can change them while they run.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { join } from 'node:path';
import { startGateway } from '../../src/main/desktop/gateway/gateway.ts';
import { openSite } from '../../src/main/desktop/gateway/site.ts';
import { createTemporaryFolder } from './temporary-folder.ts';

export const SITE_SECRET = 'secret of the host';

export async function startServer(listener?: RequestListener) {
  const server = createServer(listener);
  // Port 0 lets the system choose a free port, known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  // `close` only refuses new connections; those still open have to be ended as well, or they would
  // keep the server alive.
  const stop = () => void server.close().closeAllConnections();
  return { server, port, stop, [Symbol.dispose]: stop };
}

/** The real gateway, before a one-line page and a backend that the test writes. */
export async function startTestSite(answer?: RequestListener) {
  const folder = createTemporaryFolder();
  const pageFolder = join(folder.path, 'page');
  mkdirSync(join(pageFolder, 'assets'), { recursive: true });
  writeFileSync(join(pageFolder, 'index.html'), '<!doctype html><title>Test page</title><input type="file">');
  const backend = await startServer(answer);
  const route = { backendPort: backend.port };
  const opened = await openSite(13399);
  const gateway = startGateway(opened, {
    pageFolder,
    // Read through `route` at each call, so a test can set `route.backendPort` to move the gateway
    // to another backend.
    getBackendPort: () => route.backendPort,
    backendSecret: SITE_SECRET,
  });

  return {
    site: opened.site,
    folder: folder.path,
    pageFolder,
    backend,
    route,
    async [Symbol.asyncDispose]() {
      // The gateway stops first, while its backend and page folder still exist.
      await gateway.stop();
      backend.stop();
      folder.remove();
    },
  };
}
