import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { isSameSecret } from '../../base/http/caller.ts';
import { readCookies } from './cookie.ts';
import { createThrottle } from './throttle.ts';

/**
 * Every browser arrives from loopback, so strangers share one count of failed logins. A browser that has signed in
 * before has a count of its own, which no stranger can use up. Its mark is signed with the hash of the password: a new
 * password makes it a stranger too.
 */
export function createKnownBrowsers(getPasswordHash: () => string | null) {
  const strangers = createThrottle();
  const throttles = new Map<string, typeof strangers>();

  function sign(id: string): string {
    return createHmac('sha256', getPasswordHash() ?? randomBytes(32))
      .update(id)
      .digest('base64url');
  }

  function recognise(headers: IncomingHttpHeaders): string | undefined {
    const marks = readCookies(headers, 'known').map((mark) => mark.split('.'));
    return marks.find(([id = '', signature = '']) => isSameSecret(signature, sign(id)))?.[0];
  }

  function getThrottle(headers: IncomingHttpHeaders): typeof strangers {
    const id = recognise(headers);
    if (id === undefined) return strangers;
    const throttle = throttles.get(id) ?? createThrottle();
    throttles.set(id, throttle);
    return throttle;
  }

  return {
    getThrottle,
    /** The mark for a browser that has just signed in; nothing when it has one. */
    introduce(headers: IncomingHttpHeaders): string | undefined {
      if (recognise(headers) !== undefined) return undefined;
      const id = randomBytes(16).toString('base64url');
      return `${id}.${sign(id)}`;
    },
    forget(): void {
      strangers.reset();
      throttles.clear();
    },
  };
}
