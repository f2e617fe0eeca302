import { hash, randomBytes } from 'node:crypto';
import type { Database } from '../../base/database/database.ts';
import type { BrowserSession } from '../../base/http/caller.ts';
import { createLoginStore, type LoginRow } from './store.ts';

const HOUR_MS = 3_600_000;
/** The lives of sessions count from the last use. */
export const REMEMBERED_LIFE_MS = 30 * 24 * HOUR_MS;
const ORDINARY_LIFE_MS = 24 * HOUR_MS;
const EXPIRY_CHECK_MS = 60_000;

/** What goes into the cookie. */
export interface Ticket {
  token: string;
  isRemembered: boolean;
  origin: string | null;
}

/** The signed-in browsers. Only hashes of their tokens are stored, so a copy of the database signs nobody in. */
export function createSessions(database: Database) {
  const store = createLoginStore(database);
  const watchers = new Set<() => void>();

  function open(origin: string | null = null, isRemembered: boolean): Ticket {
    const token = createToken();
    store.removeExpired(Date.now());
    extend({ token_hash: hashToken(token), origin, is_remembered: Number(isRemembered) });
    return { token, isRemembered, origin };
  }

  function find(token: string): (BrowserSession & Ticket) | undefined {
    const row = store.find(hashToken(token), Date.now());
    if (!row) return undefined;
    // Not with every call, each of which would then be a write.
    if (row.expires_at < Date.now() + lifeOf(row) - HOUR_MS) extend(row);
    return {
      token,
      isRemembered: row.is_remembered === 1,
      origin: row.origin,
      watch: (onEnd) => watch(row.token_hash, onEnd),
    };
  }

  function extend(row: Omit<LoginRow, 'expires_at'>): void {
    store.put({ ...row, expires_at: Date.now() + lifeOf(row) });
  }

  function watch(tokenHash: string, onEnd: () => void): () => void {
    const timer = setInterval(check, EXPIRY_CHECK_MS).unref();
    function check(): void {
      if (store.find(tokenHash, Date.now())) return;
      stop();
      onEnd();
    }
    function stop(): void {
      clearInterval(timer);
      watchers.delete(check);
    }
    watchers.add(check);
    // The session may have ended since it was found.
    check();
    return stop;
  }

  function end(token: string): void {
    store.remove(hashToken(token));
    for (const check of watchers) check();
  }

  function endAll(): void {
    store.removeAll();
    for (const check of watchers) check();
  }

  return { open, find, end, endAll };
}

export function createToken(): string {
  return randomBytes(32).toString('base64url');
}

export function hashToken(token: string): string {
  return hash('sha256', token);
}

function lifeOf(row: Pick<LoginRow, 'is_remembered'>): number {
  return row.is_remembered ? REMEMBERED_LIFE_MS : ORDINARY_LIFE_MS;
}
