import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { OneTimeCode, WebUIStatus, WebUiServer } from '../../../common/api/webui.ts';
import { DEFAULT_WEBUI_PORT } from '../../../common/backend-protocol.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { logFailure } from '../../base/log/failures.ts';
import { installation } from '../../base/platform/installation.ts';
import { assertBackendRuns, fetchAdministrator, maybeSeedInitialPassword } from './administrator.ts';
import { parsePortValue } from './config.ts';
import type { WebHostHandle, WebHostOptions } from './front-server.ts';
import { getLanIP } from './lan.ts';

interface StartRequest {
  port?: unknown;
  allowRemote?: unknown;
}

type ServerHandle = WebHostHandle & { issuePairing?(): OneTimeCode };

/** In the account edition it takes the place of the front server and its login. */
export type StartRemoteAccess = (
  options: WebHostOptions & { port: number; onInvalidated(): void },
) => Promise<ServerHandle>;

/** The front server of the desktop application: one at a time, switched from the settings. */
export function createDesktopWebUI(getBackendPort: () => number, startRemoteAccess?: StartRemoteAccess) {
  let current: { handle: ServerHandle; allowRemote: boolean } | undefined;
  /** It is told only once, so it outlasts its server: people switch remote access on before they write it down. */
  let firstPassword: string | undefined;
  /** Two starts side by side would leave a server that nobody can stop. */
  const inTurn = createSerialQueue();

  async function startDesktopWebUI(request: StartRequest) {
    await stopDesktopWebUI();
    assertBackendRuns();
    const port = parsePortValue(request.port) ?? DEFAULT_WEBUI_PORT;
    const allowRemote = request.allowRemote === true;
    const options = { staticDir: installation.pageFolder, port, allowRemote, getBackendPort };
    const handle: ServerHandle = startRemoteAccess
      ? await startRemoteAccess({ ...options, onInvalidated: () => void inTurn(() => stopIfCurrent(handle)) })
      : await (await import('./front-server.ts')).startWebHost(options);
    current = { handle, allowRemote };
    return current;
  }

  async function stopDesktopWebUI(): Promise<void> {
    const stopping = current;
    current = undefined;
    await stopping?.handle.stop().catch(logFailure('[WebUI] stop error:'));
  }

  async function start(request: StartRequest): Promise<WebUiServer & { error?: string }> {
    try {
      const started = await startDesktopWebUI(request);
      // Last, since it is made only once: a start that failed after it would leave a password that nobody was told.
      if (!startRemoteAccess) firstPassword = (await maybeSeedInitialPassword()) ?? firstPassword;
      const { initialPassword } = await describeAdministrator();
      const { allowRemote, ...addresses } = { ...toDesktopHandle(started), initialPassword };
      ipcBridge.webui.statusChanged.emit({ running: true, ...addresses });
      return { allowRemote, ...addresses };
    } catch (error) {
      console.error('[WebUI] Failed to start:', error);
      await stopDesktopWebUI();
      return { port: 0, allowRemote: false, localUrl: '', error: 'REMOTE_START_FAILED' };
    }
  }

  async function stop(): Promise<void> {
    await stopDesktopWebUI();
    ipcBridge.webui.statusChanged.emit({ running: false });
  }

  async function stopIfCurrent(handle: ServerHandle): Promise<void> {
    if (current?.handle === handle) await stop();
  }

  function createRemotePairing(): OneTimeCode {
    if (!current?.handle.issuePairing) throw new Error('Remote access is not running');
    return current.handle.issuePairing();
  }

  async function describeAdministrator() {
    if (startRemoteAccess) return { adminUsername: '' };
    const { username: adminUsername, is_password_generated } = await fetchAdministrator();
    // The page changes the password in the backend, past us.
    return { adminUsername, initialPassword: is_password_generated ? firstPassword : undefined };
  }

  async function getStatus(): Promise<WebUIStatus> {
    const { adminUsername, initialPassword } = await describeAdministrator();
    if (!current) {
      const localUrl = `http://localhost:${DEFAULT_WEBUI_PORT}`;
      return {
        running: false,
        port: DEFAULT_WEBUI_PORT,
        allowRemote: false,
        localUrl,
        lanIP: getLanIP(),
        adminUsername,
      };
    }
    return { ...toDesktopHandle(current), running: true, adminUsername, initialPassword };
  }

  return {
    start: (request: StartRequest = {}) => inTurn(() => start(request)),
    stop: () => inTurn(stop),
    /** Starts without a word to the windows, and makes no password. */
    restore: (request: StartRequest) => inTurn(async () => toDesktopHandle(await startDesktopWebUI(request))),
    getStatus,
    createRemotePairing,
  };
}

function toDesktopHandle({ handle, allowRemote }: { handle: WebHostHandle; allowRemote: boolean }) {
  const { port, localUrl, networkUrl, lanIP } = handle;
  return { port, allowRemote, localUrl, networkUrl, lanIP };
}
