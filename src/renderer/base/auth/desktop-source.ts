/*
 * Copies the login state from the desktop's host into authStore. Watching checks at once, then
 * every minute while someone is signed in and the window is visible, and whenever the host reports
 * a changed session. Sign-in and sign-out store the host's answer without another check.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { type AuthSource, authStore, type Credentials, leaveSession, updateAuth } from './session.ts';

const RECHECK_INTERVAL_MS = 60_000;

export const desktopAuthSource: AuthSource = { refresh, login, logout, watch };

async function refresh(): Promise<void> {
  const { success, user, commercial, code } = await ipcBridge.rezuAccount.current.invoke();
  const status = success ? 'authenticated' : 'unauthenticated';
  updateAuth({
    status,
    user: user ?? null,
    commercial: commercial === true,
    isServiceAway: code === 'networkError',
    ready: true,
  });
}

async function login({ username, password }: Credentials) {
  const answer = await ipcBridge.rezuAccount.login.invoke({ username, password });
  // A refused sign-in leaves user and status as they were; the caller learns the reason from the
  // returned answer.
  if (answer.success && answer.user) updateAuth({ user: answer.user, status: 'authenticated' });
  updateAuth({ commercial: answer.commercial === true, ready: true });
  return answer;
}

async function logout(): Promise<void> {
  const { success, code, local } = await ipcBridge.rezuAccount.logout.invoke();
  // Thrown before anything is cleared, so a sign-out that failed keeps the user in the window.
  if (success === false) throw new Error(code);
  // With `local` the state stays "authenticated" although the user becomes null.
  leaveSession(local ? 'authenticated' : 'unauthenticated');
}

function watch(): () => void {
  function check(): void {
    refresh().catch((error: unknown) => {
      console.error('Failed to check the login state:', error);
      // A failed re-check keeps what was known; a failed first one must not leave the window blank.
      if (!authStore.get().ready) updateAuth({ status: 'unauthenticated', ready: true });
    });
  }
  check();
  const timer = setInterval(() => {
    if (authStore.get().status === 'authenticated' && !document.hidden) check();
  }, RECHECK_INTERVAL_MS);
  const stopHearing = ipcBridge.rezuAccount.sessionChanged.on(check);
  return () => {
    clearInterval(timer);
    stopHearing();
  };
}
