const FREE_ATTEMPTS = 5;
const FIRST_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 60_000;
const FORGET_AFTER_MS = 15 * 60_000;

/** Slows the guessing of the password. The wait stays short: a long one would let a stranger lock the owner out. */
export function createThrottle() {
  let attempts = 0;
  let lastAttemptAt = 0;

  return {
    /** Whether an attempt may be made now. It counts at once, or a thousand sent together would all pass. */
    take(): boolean {
      const idleMs = Date.now() - lastAttemptAt;
      // Below zero the clock was set back.
      if (idleMs > FORGET_AFTER_MS || idleMs < 0) attempts = 0;
      const waitMs = Math.min(FIRST_WAIT_MS * 2 ** (attempts - FREE_ATTEMPTS), LONGEST_WAIT_MS);
      if (attempts >= FREE_ATTEMPTS && idleMs < waitMs) return false;
      attempts += 1;
      lastAttemptAt = Date.now();
      return true;
    },
    reset(): void {
      attempts = 0;
    },
  };
}
