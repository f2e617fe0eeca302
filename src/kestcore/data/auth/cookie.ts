import type { IncomingHttpHeaders } from 'node:http';
import { REMEMBERED_LIFE_MS, type Ticket } from './sessions.ts';

const NAMES = { session: 'kestui-session', known: 'kestui-known' };
/** Only behind TLS: a page at a plain address of the same host can neither replace such a cookie nor set its own. */
const SECURE_PREFIX = '__Secure-';
const PROTECTION = 'HttpOnly; SameSite=Strict';
const YEAR_SECONDS = 365 * 24 * 3600;

type Kind = keyof typeof NAMES;

export const CLEARED_COOKIES = [true, false].map(clearSession);

/** Ends, too, the same session's cookie of an earlier release behind TLS, which would go on travelling in clear. */
export function formatSessionCookies({ token, isRemembered, origin }: Ticket, headers: IncomingHttpHeaders): string[] {
  const isSecure = isBehindTls(origin);
  const life = isRemembered ? `; Max-Age=${REMEMBERED_LIFE_MS / 1000}` : '';
  const cookie = `${start('session', isSecure, token)}; Path=/; ${PROTECTION}${life}`;
  return isSecure && read(headers, NAMES.session) === token ? [cookie, clearSession(false)] : [cookie];
}

/** Outlives the session, and is only sent with the next login. */
export function formatKnownCookie(mark: string, { origin }: IncomingHttpHeaders): string {
  return `${start('known', isBehindTls(origin), mark)}; Path=/login; ${PROTECTION}; Max-Age=${YEAR_SECONDS}`;
}

/** Behind TLS a browser also sends what it got at a plain address. */
export function readCookies(headers: IncomingHttpHeaders, kind: Kind): string[] {
  return [SECURE_PREFIX + NAMES[kind], NAMES[kind]].flatMap((name) => read(headers, name) ?? []);
}

function read({ cookie = '' }: IncomingHttpHeaders, name: string): string | undefined {
  const cookies = cookie.split(';').map((each) => each.trim());
  return cookies.find((each) => each.startsWith(`${name}=`))?.slice(name.length + 1);
}

function clearSession(isSecure: boolean): string {
  return `${start('session', isSecure, '')}; Path=/; ${PROTECTION}; Max-Age=0`;
}

function start(kind: Kind, isSecure: boolean, value: string): string {
  return isSecure ? `${SECURE_PREFIX}${NAMES[kind]}=${value}; Secure` : `${NAMES[kind]}=${value}`;
}

/** The front server speaks plain HTTP, also to a proxy with TLS: only the page's own address tells. */
function isBehindTls(origin: string | null = ''): boolean {
  return origin?.startsWith('https:') ?? false;
}
