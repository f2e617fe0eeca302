import { isWebUiBrowserMode } from './address.ts';

export const REFRESH_ENDPOINT = '/api/auth/refresh';

let refreshInFlight: Promise<boolean> | undefined;

/** Whether the session was renewed. Only a browser has one, and all its waiting calls share one request. */
export function refreshSession(): Promise<boolean> {
  if (!isWebUiBrowserMode()) return Promise.resolve(false);
  refreshInFlight ??= performRefresh().finally(() => {
    refreshInFlight = undefined;
  });
  return refreshInFlight;
}

export function isAuthenticationPath(path: string): boolean {
  return path.startsWith(REFRESH_ENDPOINT) || path === '/login' || path === '/logout';
}

async function performRefresh(): Promise<boolean> {
  try {
    return (await fetch(REFRESH_ENDPOINT, { method: 'POST', credentials: 'include' })).ok;
  } catch {
    // The caller reports the refusal that made it ask.
    return false;
  }
}
