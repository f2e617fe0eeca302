import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import {
  DESKTOP_WEBUI_ALLOW_REMOTE_KEY,
  DESKTOP_WEBUI_ENABLED_KEY,
  DESKTOP_WEBUI_PORT_KEY,
} from '../../../common/api/webui.ts';
import { CLIENT_SETTINGS_PATH } from '../../../common/backend-client/config-service.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { DEFAULT_WEBUI_PORT } from '../../../common/backend-protocol.ts';
import { fieldsOf, isRecord } from '../../../common/values.ts';
import type { BackendState } from '../../backend/process/state.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import type { createDesktopWebUI, StartRemoteAccess } from './control.ts';

const PREFERENCE_KEYS = [DESKTOP_WEBUI_ENABLED_KEY, DESKTOP_WEBUI_ALLOW_REMOTE_KEY, DESKTOP_WEBUI_PORT_KEY];

/** Answers the settings page, and with `shouldRestore` brings back the server that ran when the application quit. */
export function initWebuiBridge(
  backend: Pick<BackendState, 'getPort' | 'isReady' | 'onChange'>,
  shouldRestore: boolean,
  config: Pick<JsonStore, 'getSync'>,
  startRemoteAccess?: StartRemoteAccess,
) {
  const { webui } = ipcBridge;
  let control: Promise<ReturnType<typeof createDesktopWebUI>> | undefined;
  let restoring: Promise<void> | undefined;
  let failedPort: number | null = null;

  function getControl() {
    control ??= import('./control.ts').then(({ createDesktopWebUI }) =>
      createDesktopWebUI(backend.getPort, startRemoteAccess),
    );
    return control;
  }

  /** A window that asked sooner would be told of no server, and never hear otherwise. */
  async function whenRestored() {
    await restoring;
    return getControl();
  }

  async function restoreDesktopWebUIFromPreferences(): Promise<void> {
    const { enabled, ...request } = await readWebUIDesktopPreferences(config);
    if (!enabled) return;
    try {
      const { port, allowRemote } = await (await getControl()).restore(request);
      console.info(`[WebUI] Auto-restored from desktop preferences (port=${port}, allowRemote=${allowRemote})`);
    } catch (error) {
      console.error('[WebUI] Failed to auto-restore from desktop preferences:', error);
      failedPort = request.port ?? DEFAULT_WEBUI_PORT;
      await writeWebUIDesktopEnabled(false);
    }
  }

  function restoreWhenReady(): void {
    if (shouldRestore && backend.isReady()) restoring ??= restoreDesktopWebUIFromPreferences();
  }

  webui.getStatus.provider(async () => (await whenRestored()).getStatus());
  webui.start.provider(async (request) => (await whenRestored()).start(request));
  webui.stop.provider(async () => (await whenRestored()).stop());
  webui.takeFailedRestore.provider(async () => {
    await restoring;
    const port = failedPort;
    failedPort = null;
    return port;
  });
  // No code is the answer while no remote access runs, or the account has changed.
  webui.createPairing.provider(() =>
    getControl()
      .then(({ createRemotePairing }) => createRemotePairing())
      .catch(() => null),
  );
  backend.onChange(restoreWhenReady);
  restoreWhenReady();

  return { stop: async () => (await control)?.stop() };
}

/** What a former version kept in `config` has not reached the backend yet at the first start after an upgrade. */
async function readWebUIDesktopPreferences(config: Pick<JsonStore, 'getSync'>) {
  const answer = await httpRequest('GET', `${CLIENT_SETTINGS_PATH}?keys=${PREFERENCE_KEYS}`).catch(
    logFailure('[WebUI] Failed to read preferences from backend:'),
  );
  // When the backend cannot be asked, nothing is opened on the strength of what may long be out of date.
  const former = isRecord(answer) ? PREFERENCE_KEYS.map((key) => [key, config.getSync(key)]) : [];
  const settings = { ...Object.fromEntries(former), ...fieldsOf(answer) };
  const port = settings[DESKTOP_WEBUI_PORT_KEY];
  return {
    enabled: settings[DESKTOP_WEBUI_ENABLED_KEY] === true,
    allowRemote: settings[DESKTOP_WEBUI_ALLOW_REMOTE_KEY] === true,
    port: typeof port === 'number' ? port : undefined,
  };
}

async function writeWebUIDesktopEnabled(isEnabled: boolean): Promise<void> {
  await httpRequest('PUT', CLIENT_SETTINGS_PATH, { [DESKTOP_WEBUI_ENABLED_KEY]: isEnabled }).catch(
    logFailure('[WebUI] Failed to reconcile webui.desktop.enabled on backend:'),
  );
}
