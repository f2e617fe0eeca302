import { doubtWs, ensureWs, renewWs } from '../../../common/backend-client/realtime.ts';
import { bridge } from '../../../common/bridge/bridge.ts';
import { getHostApi } from '../../../common/host-interface.ts';
import { createBrowserTransport } from './browser.ts';
import { createDesktopTransport } from './desktop.ts';

/** Joins this page's bridge to the host. Call it once, before anything is drawn. */
export function installBridgeTransport(): void {
  const hostApi = getHostApi();
  if (hostApi) {
    bridge.adapter(createDesktopTransport(hostApi));
    return;
  }
  const transport = createBrowserTransport();
  bridge.adapter(transport);
  globalThis.__websocketReconnect = transport.reconnect;
  addEventListener('offline', doubtWs);
  // Who finds a network again, or unlocks the phone, wants to see what is so now.
  addEventListener('online', renewWs);
  document.addEventListener('visibilitychange', ensureWs);
}
