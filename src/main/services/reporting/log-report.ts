/*
 * Sends a count of the log's recent problems to the collector, at most once in 24 hours by the
 * time kept in a state file. The window's first load starts a delay, after which the throttle and
 * the collector are checked before the log is counted.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppWindow } from '../../../runtime/index.ts';
import { readStateFile } from '../../base/files/state-file.ts';
import { logFailure } from '../../base/log/failures.ts';
import { countProblems } from '../../base/log/log-file.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { FLUSH_TIMEOUT_MS, hasCollector, withClient } from './sentry.ts';

const STARTUP_DELAY_MS = 30_000;
const HOUR_MS = 3_600_000;
const THROTTLE_WINDOW_MS = 24 * HOUR_MS;

/** For a window that has not loaded yet. */
export function scheduleStartupLogReport(window: Pick<AppWindow, 'on'>, logFolder: string): void {
  const stopListening = window.on('load-finished', () => {
    // Later loads of the same window must not schedule another report.
    stopListening();
    const report = () => runStartupLogReport(logFolder).catch(logFailure('[sentry] startup log report failed:'));
    setTimeout(report, STARTUP_DELAY_MS).unref();
  });
}

/** Tells how many warnings and errors the last day's log holds. Never its lines, which may quote a conversation. */
export async function runStartupLogReport(
  logFolder: string,
  userDataPath = getPlatformFolder('userData'),
): Promise<void> {
  const stateFile = join(userDataPath, 'sentry-log-report-state.json');
  const { lastReportAt } = readStateFile(stateFile);
  const now = Date.now();
  // A report sent 20 hours ago leaves 4 hours, logged as ~4.0h. Without a recorded time nothing is
  // left to wait for.
  const remainingMs = typeof lastReportAt === 'number' ? lastReportAt + THROTTLE_WINDOW_MS - now : 0;
  if (remainingMs > 0) {
    const hours = (remainingMs / HOUR_MS).toFixed(1);
    return console.info(`[sentry] startup log report skipped (throttled, next attempt in ~${hours}h)`);
  }
  if (!hasCollector()) {
    return console.info('[sentry] startup log report skipped (SENTRY_DSN not set)');
  }
  const extra = await countProblems(logFolder, new Date(now - THROTTLE_WINDOW_MS));
  await withClient(async (client) => {
    client.captureEvent({ message: 'startup-log-report', level: 'info', extra });
    // The time is saved only when the flush succeeded, so a report that did not get out is tried
    // again at the next start.
    if (await client.flush(FLUSH_TIMEOUT_MS)) await writeFile(stateFile, JSON.stringify({ lastReportAt: now }));
  });
}
