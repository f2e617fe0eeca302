import { hash, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { CALLER_HEADER, HOST_SECRET_HEADER } from '../../../common/backend-protocol.ts';
import { ApiError } from '../errors.ts';
import type { Access, Caller, Route } from './route.ts';

/** Closed to browsers whatever their routes declare, and also before they have one. */
const DESKTOP_PATH = /^\/api\/(webui|ws-token)(\/|$)|\/internal(\/|$)/;

const ADMITTED: Record<Access, readonly Caller[]> = {
  public: ['host', 'window', 'browser', 'anonymous'],
  token: ['host', 'window', 'browser', 'anonymous'],
  user: ['host', 'window', 'browser'],
  desktop: ['host', 'window'],
};

/** What a browser's cookie stands for. */
export interface BrowserSession {
  /** The origin of the page that signed in; null when a program did. */
  origin: string | null;
  /** Calls back at a sign-out, a new password or the expiry. Returns what ends the watching. */
  watch(onEnd: () => void): () => void;
}

export interface Visitor {
  caller: Caller;
  /** Only a browser has one. */
  session?: BrowserSession;
  /** A page of another site has made a browser send this. */
  isForged?: boolean;
}

export interface Credentials {
  hostSecret: string | undefined;
  findSession(headers: IncomingHttpHeaders): BrowserSession | undefined;
  /** In the account edition a window, too, is nobody until somebody has signed in. */
  isSessionRequired?: boolean;
}

/** Any program or web page can reach loopback, and the front server lets the network in: an address proves nothing. */
export function identifyVisitor(headers: IncomingHttpHeaders, credentials: Credentials): Visitor {
  const { hostSecret, findSession, isSessionRequired } = credentials;
  const offered = headers[HOST_SECRET_HEADER];
  if (hostSecret && typeof offered === 'string' && isSameSecret(offered, hostSecret)) {
    if (headers[CALLER_HEADER] === 'host') return { caller: 'host' };
    return { caller: isSessionRequired && !findSession(headers) ? 'anonymous' : 'window' };
  }
  const session = findSession(headers);
  if (!session) return { caller: 'anonymous' };
  return isFromOwnPage(headers, session) ? { caller: 'browser', session } : { caller: 'anonymous', isForged: true };
}

/** Throws unless the visitor may use the route. A path without one tells only the user that it is missing. */
export function admit({ caller, isForged }: Visitor, { path, access }: Pick<Route, 'path' | 'access'>): void {
  const required = access !== 'token' && DESKTOP_PATH.test(path) ? 'desktop' : access;
  if (ADMITTED[required].includes(caller)) return;
  if (isForged) throw new ApiError('FORBIDDEN', 'The request comes from another site');
  if (caller === 'anonymous') throw new ApiError('UNAUTHORIZED', 'Authentication is required');
  throw new ApiError('FORBIDDEN', 'This can only be done in the desktop application');
}

export function isSameSecret(a: string, b: string): boolean {
  return timingSafeEqual(hash('sha256', a, 'buffer'), hash('sha256', b, 'buffer'));
}

/**
 * A SameSite cookie still goes out for a page on another port of the same machine, such as one that an agent serves.
 * Browsers name the origin with every socket and changing request; it is compared with that of the sign-in, because
 * the front server replaces the Host header.
 */
function isFromOwnPage(headers: IncomingHttpHeaders, session: BrowserSession): boolean {
  const site = headers['sec-fetch-site'];
  if (site === 'cross-site' || site === 'same-site') return false;
  return headers.origin === undefined || headers.origin === (session.origin ?? `http://${headers.host}`);
}
