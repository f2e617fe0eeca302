import { isWebUiBrowserMode } from './address.ts';

export const REFRESH_ENDPOINT = '/api/auth/refresh';

/** "unreachable" says nothing of the session: no server has judged it. */
type SessionState = 'renewed' | 'ended' | 'unreachable';

let refreshInFlight: Promise<SessionState> | undefined;

/** Whether the session was renewed. Only a browser has one. */
export async function refreshSession(): Promise<boolean> {
  return isWebUiBrowserMode() && (await renewSession()) === 'renewed';
}

/** All waiting calls share one request. */
export function renewSession(): Promise<SessionState> {
  refreshInFlight ??= performRefresh().finally(() => {
    refreshInFlight = undefined;
  });
  return refreshInFlight;
}

export function isAuthenticationPath(path: string): boolean {
  return path.startsWith(REFRESH_ENDPOINT) || path === '/login' || path === '/logout';
}

async function performRefresh(): Promise<SessionState> {
  try {
    const { ok, status } = await fetch(REFRESH_ENDPOINT, { method: 'POST', credentials: 'include' });
    if (ok) return 'renewed';
    return status === 401 ? 'ended' : 'unreachable';
  } catch {
    // The caller reports the refusal that made it ask.
    return 'unreachable';
  }
}
