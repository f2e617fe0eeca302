/*
 * Holds one pairing code and up to sixteen sessions in memory, judged against an injected clock. A
 * code that is issued replaces the one before it, exchanging it yields a session id, and that id
 * is accepted until it expires or is revoked.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { OneTimeCode } from '../../../common/api/webui.ts';

const CODE_MS = 300_000;
const ATTEMPT_WINDOW_MS = 60_000;
const MAX_ATTEMPTS = 30;
const MAX_SESSIONS = 16;
export const SESSION_MS = 28_800_000;

/** The one outstanding pairing code, and the sessions that codes were exchanged for. */
export class RemoteAuthorization {
  readonly #now: () => number;
  readonly #sessions = new Map<string, number>();
  #code = '';
  #expires = 0;
  #attempts = 0;
  #attemptWindow = 0;

  constructor(now = Date.now) {
    this.#now = now;
  }

  issue(): OneTimeCode {
    this.#code = randomBytes(8).toString('hex');
    this.#expires = this.#now() + CODE_MS;
    return { token: this.#code, expires_at_ms: this.#expires };
  }

  /** The id of a new session; nothing for a refusal, whatever its reason. */
  exchange(code: unknown): string | undefined {
    const now = this.#now();
    if (now - this.#attemptWindow >= ATTEMPT_WINDOW_MS) {
      this.#attemptWindow = now;
      this.#attempts = 0;
    }
    // Counted before the input is looked at, so malformed guesses and successful exchanges use up
    // attempts as well.
    this.#attempts += 1;
    if (this.#attempts > MAX_ATTEMPTS || typeof code !== 'string' || !/^[0-9a-f]{16}$/.test(code)) return undefined;
    if (!this.#code || now >= this.#expires) return undefined;
    // timingSafeEqual throws on buffers of unequal length; the pattern above has ensured 16 ASCII
    // characters.
    if (!timingSafeEqual(Buffer.from(code), Buffer.from(this.#code))) return undefined;
    // Spent before the session limit is checked, so a refusal for want of room costs the code too.
    this.#code = '';

    for (const id of this.#sessions.keys()) if (!this.accepts(id)) this.revoke(id);
    if (this.#sessions.size >= MAX_SESSIONS) return undefined;
    const id = randomBytes(32).toString('hex');
    this.#sessions.set(id, now + SESSION_MS);
    return id;
  }

  accepts(sessionId: string): boolean {
    return (this.#sessions.get(sessionId) ?? 0) > this.#now();
  }

  revoke(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  clear(): void {
    this.#code = '';
    this.#sessions.clear();
  }
}
