import type { IncomingHttpHeaders } from 'node:http';
import { REMEMBERED_LIFE_MS, type Ticket } from './sessions.ts';

const PREFIXES = { session: 'kestui-session=', known: 'kestui-known=' };
// Not "Secure": the front server speaks plain HTTP.
const PROTECTION = 'HttpOnly; SameSite=Strict';
const YEAR_SECONDS = 365 * 24 * 3600;

export const CLEARED_COOKIE = `${PREFIXES.session}; Path=/; ${PROTECTION}; Max-Age=0`;

export function formatCookie({ token, isRemembered }: Ticket): string {
  const life = isRemembered ? `; Max-Age=${REMEMBERED_LIFE_MS / 1000}` : '';
  return `${PREFIXES.session}${token}; Path=/; ${PROTECTION}${life}`;
}

/** Outlives the session, and is only sent with the next login. */
export function formatKnownCookie(mark: string): string {
  return `${PREFIXES.known}${mark}; Path=/login; ${PROTECTION}; Max-Age=${YEAR_SECONDS}`;
}

export function readCookie(headers: IncomingHttpHeaders, kind: keyof typeof PREFIXES): string | undefined {
  const prefix = PREFIXES[kind];
  const cookies = headers.cookie?.split(';').map((cookie) => cookie.trim());
  return cookies?.find((cookie) => cookie.startsWith(prefix))?.slice(prefix.length);
}
