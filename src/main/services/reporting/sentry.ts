import type { Event } from '@sentry/core';
import { logFailure } from '../../base/log/failures.ts';
import type { ReportingClient } from './client.ts';

/** Error reports go to a collector that speaks Sentry's protocol. Without its address nothing is loaded or sent. */

export const FLUSH_TIMEOUT_MS = 2_000;

let loading: Promise<ReportingClient | undefined> | undefined;

export function initSentry(): void {
  // Not Sentry's own variable: agents inherit our environment, and what they run would report to our collector.
  const dsn = process.env.ORVEL_REZU_SENTRY_DSN?.trim();
  if (!dsn) return;
  loading = import('./client.ts')
    .then(({ createReportingClient }) => createReportingClient(dsn))
    .catch((error: unknown) => void console.error('[sentry] The client could not be set up:', error));
}

export function hasCollector(): boolean {
  return loading !== undefined;
}

/** Once the user-data folder is known. */
export function setSentryDeviceId(): void {
  void withClient((client) => client.identify());
}

export function captureUncaughtError(error: unknown, origin: string): void {
  void withClient((client) => client.captureException(error, { tags: { origin }, level: 'fatal' }));
}

export function captureWindowEvent(event: Event): void {
  void withClient((client) => client.captureEvent(event));
}

/** Resolves when the report has been sent, or has had its time. */
export async function captureBackendStartupFailure(error: unknown): Promise<void> {
  globalThis.__backendStartupFailed = true;
  await withClient(async (client) => {
    const { describeStartupFailure } = await import('./startup-report.ts');
    client.captureException(error instanceof Error ? error : new Error(String(error)), describeStartupFailure(error));
    await client.flush(FLUSH_TIMEOUT_MS);
  });
}

export function flushReports(): Promise<void> {
  return withClient((client) => client.flush(FLUSH_TIMEOUT_MS));
}

/** Never rejects: the failure to report an error must not become the next one to report. */
export async function withClient(use: (client: ReportingClient) => unknown): Promise<void> {
  await loading?.then((client) => client && use(client)).catch(logFailure('[sentry] A report failed:'));
}
