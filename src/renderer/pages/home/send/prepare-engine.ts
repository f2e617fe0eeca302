import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';

/** Less than the shortest time after which an engine without work ends. */
const RENEWAL_MS = 45_000;

let preparedAtMs = Number.NEGATIVE_INFINITY;

/** Call it at each key: the engine starts while the person writes, and waits for as long as they do. */
export function prepareEngine(): void {
  if (performance.now() - preparedAtMs < RENEWAL_MS) return;
  preparedAtMs = performance.now();
  // The message starts the engine too, and tells what fails.
  ipcBridge.acpConversation.prepareEngine.invoke().catch(() => {});
}
