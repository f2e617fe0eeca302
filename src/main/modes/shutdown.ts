import type { Lifecycle } from '../../runtime/index.ts';
import { runWithTimeout } from '../base/launch/time-limit.ts';
import { logFailure } from '../base/log/failures.ts';

/** The backend has 5 s to end, and after it its agents have some more. */
const DEFAULT_QUIT_CLEANUP_TIMEOUT_MS = 15_000;

/** Named by what a failure says: "Failed to <name>". */
export type QuitSteps = Record<string, () => Promise<unknown>>;

export function installQuitCleanup(lifecycle: Lifecycle, steps: QuitSteps): void {
  lifecycle.holdQuitFor(() => runQuitCleanup(steps));
  lifecycle.on('will-quit', () => console.info('[Orvel Rure] will-quit — all cleanup should be complete'));
  lifecycle.on('quit', (exitCode) => console.info(`[Orvel Rure] quit (exitCode=${exitCode})`));
}

/** Runs the steps in their order. None that fails or hangs keeps the application from quitting. */
export async function runQuitCleanup(steps: QuitSteps, timeoutMs = DEFAULT_QUIT_CLEANUP_TIMEOUT_MS): Promise<void> {
  console.info('[Orvel Rure] before-quit');
  await runWithTimeout(runInTurn(steps), timeoutMs, () => console.warn('[App] Quit cleanup timed out'));
}

async function runInTurn(steps: QuitSteps): Promise<void> {
  for (const [name, step] of Object.entries(steps)) {
    await step().catch(logFailure(`[App] Failed to ${name}:`));
  }
}
