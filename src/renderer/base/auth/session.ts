import { createStore } from '../react/store.ts';
import { handWindowTo } from './account-owner.ts';

/** "unreachable": a browser's first check found no server, so nobody knows yet. */
export type AuthStatus = 'checking' | 'unreachable' | 'authenticated' | 'unauthenticated';

export interface AuthUser {
  id: string | number;
  username?: string;
}

export interface AuthState {
  status: AuthStatus;
  /** The first check has finished. */
  ready: boolean;
  /** Null also for the desktop's local user, who is always signed in. */
  user: AuthUser | null;
  commercial: boolean;
  /** The page runs under remote access. */
  remote: boolean;
  /** The account service did not answer at the last check. */
  isServiceAway?: boolean;
}

export interface Credentials {
  username: string;
  password: string;
  remember?: boolean;
}

export interface LoginResult {
  success: boolean;
  message?: string;
  code?: string;
  shouldClearCache?: boolean;
}

/** Where the login state comes from: the host on the desktop, the page's server in a browser. */
export interface AuthSource {
  refresh(): Promise<void>;
  login(credentials: Credentials): Promise<LoginResult>;
  logout(): Promise<void>;
  /** Makes the first check and keeps the state fresh, until the returned function is called. */
  watch(): () => void;
}

/** Keys of local storage with this prefix belong to the signed-in user and go at sign-out. */
export const SESSION_KEY_PREFIX = 'orvel.session.';

export const authStore = createStore<AuthState>({
  status: 'checking',
  ready: false,
  user: null,
  commercial: false,
  remote: false,
});

/** Each with the question whether it would throw away words that are stored nowhere else. */
const signOutListeners = new Map<() => void, () => boolean>();
/** Whose things the window holds. A session that lapses keeps them, since the same person usually comes back. */
let ownerId: AuthUser['id'] | undefined;

/** For every store that holds something of the user, so that the next one does not inherit it. */
export function onSignOut(listener: () => void, holdsUnsavedWords = () => false): () => void {
  signOutListeners.set(listener, holdsUnsavedWords);
  return () => signOutListeners.delete(listener);
}

export function wouldSignOutLoseWords(): boolean {
  return [...signOutListeners.values()].some((holdsUnsavedWords) => holdsUnsavedWords());
}

export function forgetSignedInUser(): void {
  ownerId = undefined;
  clearAuthCache();
  for (const listener of signOutListeners.keys()) listener();
}

/** After the person has signed out, nothing of theirs stays. */
export function leaveSession(status: AuthStatus = 'unauthenticated'): void {
  if (authStore.get().commercial && handWindowTo('', forgetSignedInUser)) return;
  updateAuth({ user: null, status, ready: true });
  forgetSignedInUser();
}

/** Nobody is signed in, and nobody has signed out. */
export function hasSessionLapsed(): boolean {
  return ownerId !== undefined && !authStore.get().user;
}

export function updateAuth(changes: Partial<AuthState>): void {
  if (changes.user) {
    const isOfAccount = changes.commercial ?? authStore.get().commercial;
    if (isOfAccount && handWindowTo(String(changes.user.id), forgetSignedInUser)) return;
    if (ownerId !== undefined && ownerId !== changes.user.id) forgetSignedInUser();
    ownerId = changes.user.id;
  }
  authStore.update((state) => ({ ...state, ...changes }));
}

/** The backend would refuse to store a setting now, so choices are kept in this window only. */
export function isSignedOut(): boolean {
  return authStore.get().status === 'unauthenticated';
}

export function clearAuthCache(): void {
  try {
    for (const key of Object.keys(localStorage)) {
      if (/auth|csrf|token/.test(key) || key.startsWith(SESSION_KEY_PREFIX)) localStorage.removeItem(key);
    }
  } catch (error) {
    console.error('Failed to clear auth cache:', error);
  }
}
