import { readStored, removeStored, writeStored } from '../platform/local-storage.ts';
import { createStore } from '../react/store.ts';

/** The name keeps it when an account leaves and the storage is emptied. */
const PENDING_KEY = 'orvel.rezu.signOutPending';
const RETRY_MS = 3_000;
const PATIENCE_MS = 5_000;

/** No server has heard of the last sign-out yet, so this browser would still be let in without a password. */
export const signOutPending = createStore(readStored(PENDING_KEY) !== undefined);

let inFlight: Promise<boolean> | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Whether the server has ended this browser's session. If not, it is asked again until it answers. */
export function endSession(): Promise<boolean> {
  clearTimeout(timer);
  inFlight ??= askToEnd().finally(() => {
    inFlight = undefined;
  });
  return inFlight;
}

/** To be called before a sign-in, whose session a late sign-out would end. */
export async function settleSignOut(): Promise<void> {
  if (signOutPending.get()) await endSession();
}

export function forgetSignOut(): void {
  clearTimeout(timer);
  removeStored(PENDING_KEY);
  signOutPending.set(false);
}

async function askToEnd(): Promise<boolean> {
  try {
    const headers = { 'Content-Type': 'application/json' };
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const { ok, status } = await fetch('/logout', {
      method: 'POST',
      headers,
      credentials: 'include',
      body: '{}',
      signal,
    });
    // Refused is who has no session any more.
    if (!ok && status !== 401) throw new Error(`The server answered ${status}`);
    forgetSignOut();
    return true;
  } catch (error) {
    console.error('Logout request failed:', error);
    writeStored(PENDING_KEY, '1');
    signOutPending.set(true);
    timer = setTimeout(endSession, RETRY_MS);
    return false;
  }
}
