import { hash, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { CALLER_HEADER, HOST_SECRET_HEADER } from '../../../common/backend-protocol.ts';
import type { Caller } from './route.ts';

/** Any program or web page on this machine can reach loopback, so only the secret tells who calls. */
export function identifyCaller(headers: IncomingHttpHeaders, hostSecret: string | undefined): Caller {
  const offered = headers[HOST_SECRET_HEADER];
  if (!hostSecret || typeof offered !== 'string' || !isSameSecret(offered, hostSecret)) return 'anonymous';
  return headers[CALLER_HEADER] === 'host' ? 'host' : 'window';
}

export function isSameSecret(a: string, b: string): boolean {
  return timingSafeEqual(hash('sha256', a, 'buffer'), hash('sha256', b, 'buffer'));
}
