import type { IncomingHttpHeaders } from 'node:http';
import { findUsernameFault, PASSWORD_FAULT_SEPARATOR, type UsernameFault } from '../../../common/login-rules.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { isSameSecret } from '../../base/http/caller.ts';
import { readCookies } from './cookie.ts';
import { createKnownBrowsers } from './known-browsers.ts';
import { findPasswordFaults, generatePassword, hashPassword, isPasswordOf } from './passwords.ts';
import { createSessions, createToken, hashToken, type Ticket } from './sessions.ts';
import { createUserStore } from './store.ts';

/** Longer than the settings page shows one code. */
const QR_TOKEN_LIFE_MS = 5 * 60_000;

const USERNAME_REFUSALS: Record<UsernameFault, string> = {
  tooShort: 'Username must be at least 3 characters',
  tooLong: 'Username must be 32 characters or less',
  badCharacter: 'Use letters, numbers, hyphens, or underscores only',
  badEdge: 'Username cannot start or end with a hyphen or underscore',
};

export interface Login {
  username: string;
  password: string;
  remember: boolean;
}

export type AuthService = ReturnType<typeof createAuthService>;

/** The one user, and how a browser proves to be them. */
export function createAuthService(database: Database, onQrTokenSpent: () => void) {
  const users = createUserStore(database);
  const sessions = createSessions(database);
  const knownBrowsers = createKnownBrowsers(() => users.getOwner().password_hash);
  /** When each expires, by its hash. */
  const qrTokens = new Map<string, number>();

  function getUser() {
    const { id, username } = users.getOwner();
    return { id, username };
  }

  function getAdministrator() {
    const { username, is_password_generated } = users.getOwner();
    return { username, is_password_generated: is_password_generated === 1 };
  }

  async function logIn({ username, password, remember }: Login, headers: IncomingHttpHeaders): Promise<Ticket> {
    const throttle = knownBrowsers.getThrottle(headers);
    if (!throttle.take()) throw new ApiError('TOO_MANY_REQUESTS', 'Too many attempts, please try again later');
    const stored = users.getOwner().password_hash;
    // A password is checked for a wrong name, too, or the time would tell which name is right.
    const isRight = stored !== null && (await isPasswordOf(stored, password));
    const owner = users.getOwner();
    if (!isRight || owner.password_hash !== stored || !isSameSecret(username, owner.username)) {
      throw new ApiError('UNAUTHORIZED', 'Invalid username or password');
    }
    throttle.reset();
    return sessions.open(headers.origin, remember);
  }

  function createQrToken() {
    for (const [key, expiresAt] of qrTokens) if (expiresAt <= Date.now()) qrTokens.delete(key);
    const issued = { token: createToken(), expires_at_ms: Date.now() + QR_TOKEN_LIFE_MS };
    qrTokens.set(hashToken(issued.token), issued.expires_at_ms);
    return issued;
  }

  function redeemQrToken(token: string, { origin }: IncomingHttpHeaders): Ticket {
    const expiresAt = qrTokens.get(hashToken(token)) ?? 0;
    if (qrTokens.delete(hashToken(token))) onQrTokenSpent();
    if (expiresAt <= Date.now()) throw new ApiError('UNAUTHORIZED', 'This link was used already, or has expired');
    return sessions.open(origin, false);
  }

  function findSession(headers: IncomingHttpHeaders) {
    for (const token of readCookies(headers, 'session')) {
      const session = sessions.find(token);
      if (session) return session;
    }
    return undefined;
  }

  /** Ends all sessions of this browser, also that of a plain address: behind TLS it would still be let in with it. */
  function logOut(headers: IncomingHttpHeaders): void {
    for (const token of readCookies(headers, 'session')) sessions.end(token);
  }

  async function resetPassword(): Promise<string> {
    const password = generatePassword();
    await setPassword(password, true);
    return password;
  }

  async function changePassword(password: string): Promise<void> {
    const faults = await findPasswordFaults(password);
    if (faults.length > 0) throw new ApiError('BAD_REQUEST', faults.join(PASSWORD_FAULT_SEPARATOR));
    await setPassword(password, false);
  }

  /** Whoever got in with the old one is out, and a link that was handed out before lets nobody in again. */
  async function setPassword(password: string, isGenerated: boolean): Promise<void> {
    const hash = await hashPassword(password);
    database.transaction(() => {
      users.setPassword(getUser().id, hash, isGenerated);
      sessions.endAll();
    });
    knownBrowsers.forget();
    qrTokens.clear();
    onQrTokenSpent();
  }

  function changeUsername(typed: string): string {
    const username = typed.trim();
    const fault = findUsernameFault(username);
    if (fault) throw new ApiError('BAD_REQUEST', USERNAME_REFUSALS[fault]);
    users.setUsername(getUser().id, username);
    return username;
  }

  return {
    getUser,
    getAdministrator,
    needsSetup: () => users.getOwner().password_hash === null,
    logIn,
    logOut,
    createQrToken,
    redeemQrToken,
    introduceBrowser: knownBrowsers.introduce,
    findSession,
    resetPassword,
    changePassword,
    changeUsername,
  };
}
