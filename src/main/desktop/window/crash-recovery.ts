/*
 * Answers the death of a window's page with a reload, a relaunch of the application, or nothing
 * more. The page-gone event leads to recover, which asks the policy for an action and carries it
 * out. The policy counts crashes in memory, while the time of the last relaunch goes through the
 * state file and so outlives the process.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { AppWindow } from '../../../runtime/index.ts';
import { readStateFile, writeStateFile } from '../../base/files/state-file.ts';
import { logFailure } from '../../base/log/failures.ts';

const RENDERER_RELOAD_BACKOFF_MS = [0, 1_000, 5_000];
const RENDERER_CRASH_RESET_MS = 60_000;
const RENDERER_RELAUNCH_THROTTLE_MS = 5 * 60_000;

type RecoveryAction = { kind: 'reload'; delayMs: number } | { kind: 'relaunch' } | { kind: 'give-up' };

/** Brings a dead page back: by loading it again, and when that does not help by starting the application anew. */
export function attachCrashRecovery(window: AppWindow, stateFile: string, relaunch: () => void): void {
  const policy = createRendererRecoveryPolicy(stateFile);

  async function recover(reason: string): Promise<void> {
    const action = policy.onCrash(reason);
    if (action.kind === 'give-up') {
      console.error(`[Orvel Rure] renderer recovery exhausted (reason=${reason}); not retrying`);
    } else if (action.kind === 'relaunch') {
      console.warn(`[Orvel Rure] renderer cannot be recovered in-place (reason=${reason}); relaunching app`);
      relaunch();
    } else {
      await delay(action.delayMs);
      // The window may have been closed during the delay, and then there is no page left to load.
      if (window.isClosed) return;
      console.info('[Orvel Rure] Attempting to recover from renderer crash by reloading...');
      await window.load('/');
    }
  }

  window.on('page-gone', (details) => {
    console.error('[Orvel Rure] render-process-gone:', details);
    if (!window.isClosed) recover(details.reason).catch(logFailure('[Orvel Rure] Recovery loadURL failed:'));
  });
}

/** The time of the last relaunch is kept in `stateFile`, so that a page that always dies cannot relaunch for ever. */
export function createRendererRecoveryPolicy(stateFile: string, now = Date.now) {
  let attempts = 0;
  let lastCrashAt = 0;

  function onCrash(reason: string): RecoveryAction {
    const time = now();
    // Crashes more than a minute apart start again at the first delay. Four in quick succession
    // give 0, 1000 and 5000 ms, then an index past the end of the list, whose undefined leads to
    // escalate.
    if (time - lastCrashAt > RENDERER_CRASH_RESET_MS) attempts = 0;
    lastCrashAt = time;
    const delayMs = RENDERER_RELOAD_BACKOFF_MS[attempts];
    if (reason === 'launch-failed' || delayMs === undefined) return escalate(time);
    attempts++;
    return { kind: 'reload', delayMs };
  }

  function escalate(time: number): RecoveryAction {
    const state = readStateFile(stateFile);
    // The distance counts in both directions: if the clock was set back by an hour, the stored
    // time lies ahead, and a plain negative difference would block relaunching until the clock
    // caught up.
    if (
      typeof state.lastRelaunchAt === 'number' &&
      Math.abs(time - state.lastRelaunchAt) < RENDERER_RELAUNCH_THROTTLE_MS
    ) {
      return { kind: 'give-up' };
    }
    try {
      writeStateFile(stateFile, { ...state, lastRelaunchAt: time });
    } catch (error) {
      console.error('[RendererRecovery] Failed to write recovery state:', error);
    }
    return { kind: 'relaunch' };
  }

  return { onCrash };
}
