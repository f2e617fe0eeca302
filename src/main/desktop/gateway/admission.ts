import type { IncomingMessage } from 'node:http';
import type { Site } from '../../../runtime/index.ts';
import { isSameToken } from '../../base/http/server.ts';

/**
 * The cookie keeps out other programs and other browsers. The headers, which a page cannot forge, keep out what else
 * runs in our own browser, such as a previewed HTML file.
 */
export function isFromWindow({ headers }: IncomingMessage, site: Site, kind: 'page' | 'call' | 'socket'): boolean {
  if (`http://${headers.host}` !== site.origin || !hasCookie(headers.cookie, site.cookie)) return false;
  if (kind === 'socket') return headers.origin === site.origin;
  if (headers.origin !== undefined && headers.origin !== site.origin) return false;
  // "none" is a load that the host itself has started.
  return headers['sec-fetch-site'] === 'same-origin' || (kind === 'page' && headers['sec-fetch-site'] === 'none');
}

function hasCookie(header: string | undefined, { name, value }: Site['cookie']): boolean {
  return (header ?? '').split(';').some((cookie) => isSameToken(cookie.trim(), `${name}=${value}`));
}
