import { createStore } from '../react/store.ts';

export type AuthStatus = 'checking' | 'authenticated' | 'unauthenticated';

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

export function updateAuth(changes: Partial<AuthState>): void {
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
