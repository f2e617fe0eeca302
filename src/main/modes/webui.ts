/*
 * Runs the application as a headless web server. It starts the host, waits for the backend, makes
 * sure that an administrator exists, and only then opens the front server that browsers reach. A
 * backend that is not ready, a port that cannot be opened, or a backend lost later ends the run
 * through `lifecycle.quit(1)`.
 */
import type { Lifecycle } from '../../runtime/index.ts';
import { getSwitchValue, hasSwitch } from '../base/launch/flags.ts';
import { installation } from '../base/platform/installation.ts';
import { ensureAdminUserOnce, fetchNeedsSetup } from '../services/webui/administrator.ts';
import { loadUserWebUIConfig, resolveRemoteAccess, resolveWebUIPort } from '../services/webui/config.ts';
import { startWebHost, type WebHostHandle } from '../services/webui/front-server.ts';
import { startHost } from './start.ts';

/** Serves browsers until it is told to quit. It needs no display and no browser of its own. */
export async function runWebUI(lifecycle: Lifecycle): Promise<void> {
  const { backend, backendStart, offerTools, cleanUpOnQuit } = await startHost(lifecycle);
  let server: WebHostHandle | undefined;
  // Registered before the server exists. The closure reads `server` at quit, so a quit during the
  // start finds undefined and has nothing to stop.
  cleanUpOnQuit({ 'stop the front server': async () => server?.stop() });
  await backendStart;
  if (!backend.isReady()) return lifecycle.quit(1);
  await ensureAdminUserOnce();
  await offerTools();

  const { config } = await loadUserWebUIConfig();
  const port = resolveWebUIPort(config, getSwitchValue);
  try {
    server = await startWebHost({
      staticDir: installation.pageFolder,
      port,
      allowRemote: resolveRemoteAccess(config, hasSwitch('remote')),
      getBackendPort: backend.getPort,
    });
  } catch (error) {
    console.error(`[WebUI] Failed to start server on port ${port}:`, error);
    return lifecycle.quit(1);
  }
  // Changes that leave the backend ready are passed over, so a restart that succeeds does not end
  // the server.
  backend.onChange(() => {
    if (backend.isReady()) return;
    // Pages would wait without end. A service manager takes this exit code as the sign to start us again.
    console.error('[WebUI] The backend cannot be kept running, so the server ends.');
    lifecycle.quit(1);
  });
  console.info(`[WebUI] Headless server started (port=${server.port}, backendPort=${server.backendPort})`);
  console.info(`[WebUI] Open ${server.url}`);
  if (await fetchNeedsSetup()) {
    console.warn('[WebUI] Nobody can sign in yet: stop the server and run it once with --resetpass to get a password.');
  }
}
