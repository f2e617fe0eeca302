import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isRecord } from '../../../common/values.ts';
import { logFailure } from '../log/failures.ts';

/**
 * The events that browsers hear, and their fields. The rest is for this machine's windows: a click on a notification,
 * a deep link that may hold a key, the first password.
 */
const SHARED_EVENTS = new Map<string, readonly string[]>([
  ['webui.status-changed', ['running', 'port', 'localUrl', 'networkUrl', 'lanIP']],
  ['rezu-account.balance-changed', []],
]);

/** The sockets of browsers end at the backend, so it is asked to pass the event on. */
export function broadcastToAll(name: string, data: unknown): void {
  const fields = SHARED_EVENTS.get(name);
  if (!fields || !globalThis.__backendPort) return;
  const shared = isRecord(data) ? Object.fromEntries(fields.map((field) => [field, data[field]])) : undefined;
  ipcBridge.webui.broadcast.invoke({ name, data: shared }).catch(logFailure(`[adapter] Browsers missed "${name}":`));
}
