/*
 * Keeps one store with the last known server status and the positions of the two switches, and
 * carries out what the switches ask of the host. Switches move first; the host call and the stored
 * setting follow, and a failure puts the switch back to what the status says or to its former
 * position. News comes in three ways: the first load, a reload when the network returns, and the
 * host's status events. All of it passes through changeStatus, which keeps the known LAN address
 * from being lost.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import {
  DESKTOP_WEBUI_ALLOW_REMOTE_KEY,
  DESKTOP_WEBUI_ENABLED_KEY,
  type WebUIStatus,
} from '../../../../common/api/webui.ts';
import { configService } from '../../../../common/backend-client/config-service.ts';
import { DEFAULT_WEBUI_PORT } from '../../../../common/backend-protocol.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { createStore } from '../../../base/react/store.ts';

/**
 * The longest that a restart waits for the stop before it starts the server anyway.
 */
const STOP_PATIENCE_MS = 1500;
const { webui } = ipcBridge;

export interface ServerState {
  /** The host's word, with what this page has done since. The LAN address and the first password outlast a stop. */
  status: WebUIStatus;
  /** The two switches, which move before the host has followed. */
  isEnabled: boolean;
  /**
   * While the server is stopped this is the wish for the next start, and may differ from
   * status.allowRemote.
   */
  isRemoteOn: boolean;
  isLoading: boolean;
  isBusy: boolean;
}

/** One visit of the page: what it knows of the host's server, and what its switches do. */
export function createServerControls() {
  const store = createStore<ServerState>({
    status: {
      running: false,
      port: DEFAULT_WEBUI_PORT,
      allowRemote: false,
      localUrl: addressOf('localhost'),
      adminUsername: 'admin',
    },
    isEnabled: false,
    isRemoteOn: configService.get(DESKTOP_WEBUI_ALLOW_REMOTE_KEY) === true,
    isLoading: true,
    isBusy: false,
  });
  // The merge is shallow: a status given here replaces the whole status, so partial ones must go
  // through changeStatus.
  const change = (changes: Partial<ServerState>) => store.update((state) => ({ ...state, ...changes }));

  function changeStatus(changes: Partial<WebUIStatus>): void {
    const { status } = store.get();
    // An explicit lanIP comes first, then the host name inside a new networkUrl, then the known
    // value. It is written after the spread, so an undefined lanIP among the changes cannot erase
    // the known one.
    const lanIP = changes.lanIP ?? (changes.networkUrl ? new URL(changes.networkUrl).hostname : status.lanIP);
    change({ status: { ...status, ...changes, lanIP } });
  }

  /** Asks the host and follows it, until the returned function is called. */
  function watch(): () => void {
    void load();
    // Another network brings another address.
    addEventListener('online', load);
    // A stop passes on only the running flag, so port and addresses survive it. A start replaces
    // them, and a missing networkUrl clears the old one.
    const stopFollowing = webui.statusChanged.on(({ running, port = DEFAULT_WEBUI_PORT, localUrl, networkUrl }) => {
      change({ isEnabled: running });
      changeStatus(
        running ? { running, port, localUrl: localUrl ?? addressOf('localhost', port), networkUrl } : { running },
      );
    });
    return () => {
      removeEventListener('online', load);
      stopFollowing();
    };
  }

  async function load(): Promise<void> {
    try {
      changeStatus(await webui.getStatus.invoke());
    } catch (error) {
      console.error('[WebuiModal] Failed to load WebUI status:', error);
    }
    // Read from the store, not from the answer, so that after a failed request the switch still
    // matches the last known status.
    change({ isEnabled: store.get().status.running, isLoading: false });
  }

  async function start(allowRemote: boolean): Promise<void> {
    const { status } = store.get();
    const answer = await webui.start.invoke({ port: DEFAULT_WEBUI_PORT, allowRemote });
    // The host can report a failure in a normal answer; throwing lets the callers' catch treat it
    // like a rejected call.
    if (answer.error) throw new Error(answer.error);
    // Values missing from the answer fall back to those known before the call, so a later start
    // does not wipe the first password.
    const { lanIP = status.lanIP, initialPassword = status.initialPassword } = answer;
    const networkUrl = allowRemote && lanIP ? addressOf(lanIP) : undefined;
    const localUrl = addressOf('localhost');
    changeStatus({ running: true, port: DEFAULT_WEBUI_PORT, allowRemote, localUrl, networkUrl, initialPassword });
  }

  function stop(): Promise<void> {
    // The error is logged and swallowed, so callers may leave this unawaited, and in a restart it
    // cannot reject the race.
    return webui.stop.invoke().catch((error: unknown) => console.error('WebUI stop error:', error));
  }

  async function setEnabled(isEnabled: boolean): Promise<void> {
    change({ isEnabled, isBusy: true });
    try {
      // Starting comes before storing, so a failed start leaves the setting untouched. Switching
      // off goes the other way: the setting is stored first, and if that fails the server keeps
      // running.
      if (isEnabled) await start(store.get().isRemoteOn);
      await configService.set(DESKTOP_WEBUI_ENABLED_KEY, isEnabled);
      toast.success(i18n.t(isEnabled ? 'settings.webui.startSuccess' : 'settings.webui.stopSuccess'));
      if (!isEnabled) {
        changeStatus({ running: false });
        void stop();
      }
    } catch (error) {
      // Never "off" beside a server that runs, as when only the setting could not be stored.
      change({ isEnabled: store.get().status.running });
      reportFailure('Toggle WebUI error:', error);
    }
    change({ isBusy: false });
  }

  async function restart(allowRemote: boolean): Promise<void> {
    change({ isRemoteOn: allowRemote, isBusy: true });
    try {
      // A stop that needs 4000 ms is left behind after 1500 ms and the start goes ahead; one that
      // needs 200 ms is followed at once.
      await Promise.race([stop(), new Promise((resolve) => setTimeout(resolve, STOP_PATIENCE_MS))]);
      await start(allowRemote);
      await configService.set(DESKTOP_WEBUI_ALLOW_REMOTE_KEY, allowRemote);
      toast.success(i18n.t('settings.webui.restartSuccess'));
    } catch (error) {
      // If the start failed, the status still holds the old value and the switch goes back. If
      // only storing failed, the server already runs with the new value and the switch stays.
      change({ isRemoteOn: store.get().status.allowRemote });
      reportFailure('[WebuiModal] Restart error:', error);
    }
    change({ isBusy: false });
  }

  // With no server to restart, only the setting is stored. The host is then asked for its LAN
  // address so that the page can show the address to expect.
  async function keepForNextStart(allowRemote: boolean): Promise<void> {
    change({ isRemoteOn: allowRemote });
    try {
      await configService.set(DESKTOP_WEBUI_ALLOW_REMOTE_KEY, allowRemote);
    } catch (error) {
      change({ isRemoteOn: !allowRemote });
      return reportFailure('[WebuiModal] Failed to persist allowRemote:', error);
    }
    // Only for the address, and the one that is known will do.
    const fresh = await webui.getStatus.invoke().catch(() => undefined);
    // The server may have started during the wait, and its own news is then newer than this
    // answer. An undefined lanIP leaves the known one in place.
    if (!store.get().status.running) changeStatus({ lanIP: fresh?.lanIP });
  }

  return {
    store,
    watch,
    changeStatus,
    setEnabled,
    setRemote: (isOn: boolean) => (store.get().status.running ? restart(isOn) : keepForNextStart(isOn)),
  };
}

/**
 * A running server is described by what it really allows, a stopped one by the switch. With remote
 * access on but no LAN address known, the result falls back to localhost.
 */
export function getAccessUrl({ status, isRemoteOn }: ServerState): string {
  const isRemote = status.running ? status.allowRemote : isRemoteOn;
  return addressOf((isRemote && status.lanIP) || 'localhost', status.port);
}

function addressOf(host: string, port = DEFAULT_WEBUI_PORT): string {
  return `http://${host}:${port}`;
}

function reportFailure(logText: string, error: unknown): void {
  console.error(logText, error);
  toast.error(i18n.t('settings.webui.operationFailed'));
}
