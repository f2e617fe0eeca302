import type { IncomingHttpHeaders } from 'node:http';
import { REMEMBERED_LIFE_MS, type Ticket } from './sessions.ts';

const PREFIX = 'kestui-session=';
// Not "Secure": the front server speaks plain HTTP.
const ATTRIBUTES = 'Path=/; HttpOnly; SameSite=Strict';

export const CLEARED_COOKIE = `${PREFIX}; ${ATTRIBUTES}; Max-Age=0`;

export function formatCookie({ token, isRemembered }: Ticket): string {
  return `${PREFIX}${token}; ${ATTRIBUTES}${isRemembered ? `; Max-Age=${REMEMBERED_LIFE_MS / 1000}` : ''}`;
}

export function readSessionToken(headers: IncomingHttpHeaders): string | undefined {
  const cookies = headers.cookie?.split(';').map((cookie) => cookie.trim());
  return cookies?.find((cookie) => cookie.startsWith(PREFIX))?.slice(PREFIX.length);
}
