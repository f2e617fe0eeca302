/*
 * Finds out from the page's server who is signed in and writes it to authStore. A check asks
 * whether access is remote, then sends a sign-out that is still pending, and only then asks for
 * the user. A server that is away is kept apart from a missing user: the first leads to another
 * check, the second to the signed-out state. Each source has one abort controller for its newest
 * check, and a newer check, a successful sign-in or a sign-out aborts it, so that late answers
 * change nothing.
 */
import { renewSession } from '../../../common/backend-client/session.ts';
import { errorMessage, isRecord } from '../../../common/values.ts';
import {
  type AuthSource,
  type AuthUser,
  authStore,
  type Credentials,
  clearAuthCache,
  type LoginResult,
  leaveSession,
  updateAuth,
} from './session.ts';
import { endSession, forgetSignOut, settleSignOut, signOutPending } from './sign-out.ts';

const CURRENT_USER_PATH = '/api/auth/user';
const RETRY_MS = 3_000;

export function createBrowserAuthSource(): AuthSource {
  let check: AbortController | undefined;

  async function refresh(): Promise<void> {
    check?.abort();
    check = new AbortController();
    const { signal } = check;
    // Retries keep "unreachable" in place, or the state would flip to "checking" and back every
    // three seconds.
    if (authStore.get().status !== 'unreachable') updateAuth({ status: 'checking' });

    const remote = await fetchIsRemote(signal);
    if (signal.aborted) return;
    globalThis.__orvelRemoteAccess = remote;
    // Must be stored before the user: setUser passes no `commercial`, so updateAuth takes it from
    // the store to decide whether the window goes to another account.
    updateAuth({ remote, commercial: remote });

    await settleSignOut();
    const user = signOutPending.get() ? 'unreachable' : await fetchCurrentUser(signal);
    // An aborted request also comes back as "unreachable", so without this line an overtaken check
    // would overwrite the state and start retries of its own.
    if (signal.aborted) return;
    if (user !== 'unreachable') return setUser(user);
    // Not a sign-in page, which would look as if the session had ended.
    updateAuth({ status: 'unreachable' });
    // The timer is not cleared anywhere; once the signal is aborted it fires without effect.
    setTimeout(() => signal.aborted || refresh(), RETRY_MS);
  }

  function setUser(user: AuthUser | null): void {
    // A check from before a sign-in or sign-out would undo it.
    check?.abort();
    // A sign-out still waiting for its retry would end the session that was just found.
    if (user) forgetSignOut();
    updateAuth({ user, status: user ? 'authenticated' : 'unauthenticated', ready: true });
  }

  async function login({ username, password, remember }: Credentials): Promise<LoginResult> {
    await settleSignOut();
    try {
      const response = await postJson('/login', { username, password, remember });
      // Read before the status is looked at, so a 502 with an HTML page throws and becomes
      // networkError, while a 500 with JSON becomes serverError.
      const body: unknown = await response.json();
      const user = response.ok ? readUser(body) : null;
      if (!user) return forgetCacheIfAsked(describeRefusal(response.status, body));
      setUser(user);
      globalThis.__websocketReconnect?.();
      return { success: true };
    } catch (error) {
      console.error('Login request failed:', error);
      return forgetCacheIfAsked(describeException(error));
    }
  }

  async function logout(): Promise<void> {
    await endSession();
    // Comes after the wait, to stop also a check that began during it. endSession answers false
    // when the request fails, so the page is left in either case.
    check?.abort();
    leaveSession();
  }

  function watch(): () => void {
    void refresh();
    return () => check?.abort();
  }

  return { refresh, login, logout, watch };
}

/**
 * Null means that the server answered and named no user, as with 403. A 5xx answer or a failed
 * request gives "unreachable".
 */
export async function fetchCurrentUser(signal: AbortSignal): Promise<AuthUser | null | 'unreachable'> {
  const ask = () => fetch(CURRENT_USER_PATH, { credentials: 'include', signal });
  try {
    let response = await ask();
    // Renewal is tried once: 401, renewed, then 200 gives the user, but a second 401 counts as
    // nobody signed in.
    const renewal = response.status === 401 ? await renewSession() : undefined;
    if (renewal === 'renewed') response = await ask();
    if (renewal === 'unreachable' || response.status >= 500) return 'unreachable';
    const body: unknown = response.ok && (await response.json());
    // A cookie is sent to every port of a host; after a move to another one, it no longer opens sockets.
    const isOfOtherPage = isRecord(body) && typeof body.origin === 'string' && body.origin !== location.origin;
    return isOfOtherPage ? null : readUser(body);
  } catch (error) {
    if (!signal.aborted) console.error('Failed to fetch current user:', error);
    return 'unreachable';
  }
}

async function fetchIsRemote(signal: AbortSignal): Promise<boolean> {
  try {
    const body: unknown = await (await fetch('/api/auth/status', { signal })).json();
    return isRecord(body) && body.remote === true;
  } catch {
    // Only the remote-access server says yes; the check of the user tells whether any server is there.
    return false;
  }
}

function postJson(path: string, body: unknown): Promise<Response> {
  const headers = { 'Content-Type': 'application/json' };
  return fetch(path, { method: 'POST', headers, credentials: 'include', body: JSON.stringify(body) });
}

function readUser(body: unknown): AuthUser | null {
  return isRecord(body) && body.success === true && isUser(body.user) ? body.user : null;
}

function isUser(value: unknown): value is AuthUser {
  return isRecord(value) && 'id' in value;
}

function describeRefusal(status: number, body: unknown): LoginResult {
  if (status === 403) {
    const message = 'Security token expired. Please try again.';
    return { success: false, message, code: 'csrfError', shouldClearCache: true };
  }
  const message = isRecord(body) && typeof body.message === 'string' ? body.message : 'Login failed';
  return { success: false, message, code: codeOfStatus(status), shouldClearCache: false };
}

function codeOfStatus(status: number): string {
  if (status === 401) return 'invalidCredentials';
  if (status === 429) return 'tooManyAttempts';
  return status >= 500 ? 'serverError' : 'unknown';
}

/**
 * Without `shouldClearCache`, as in the network case, the stored keys stay.
 */
function describeException(error: unknown): LoginResult {
  if (/parse|csrf|cookie/.test(errorMessage(error))) {
    const message = 'Login failed due to cached data. Please clear your browser cache and try again.';
    return { success: false, message, code: 'csrfError', shouldClearCache: true };
  }
  return { success: false, message: 'Network error. Please try again.', code: 'networkError' };
}

function forgetCacheIfAsked(result: LoginResult): LoginResult {
  if (result.shouldClearCache) clearAuthCache();
  return result;
}
