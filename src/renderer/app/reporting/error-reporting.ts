import { getHostApi } from '../../../common/host-interface.ts';

let loading: Promise<typeof import('./reporting-client.ts')> | undefined;

/** Only where the host has a collector to pass reports on to. */
export function startErrorReporting(): void {
  if (getHostApi()?.reportError) loading = import('./reporting-client.ts');
  // The window runs without it.
  loading?.catch(() => {});
}

export function captureErrorMessage(message: string, tags: Record<string, string>): void {
  // Reports are a courtesy.
  loading?.then((client) => client.captureMessage(message, { level: 'error', tags })).catch(() => {});
}
