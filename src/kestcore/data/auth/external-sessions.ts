import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { z } from 'zod';
import {
  BOOTSTRAP_SECRET_HEADER,
  CSRF_COOKIE,
  CSRF_HEADER,
  EXTERNAL_SESSIONS_PATH,
  type ExternalSession,
} from '../../../common/managed-account.ts';
import { ApiError } from '../../base/errors.ts';
import { type BrowserSession, isSameSecret } from '../../base/http/caller.ts';
import { RawAnswer, type Route, route, sendJson } from '../../base/http/route.ts';

const SESSION_MS = 10 * 60_000;

const userSchema = z.object({ id: z.string().min(1), username: z.string() });

interface Claims {
  user: z.infer<typeof userSchema>;
  csrf: string;
  expiresAtMs: number;
}

/**
 * The sessions of the account edition, which only the host can open. They are signed, not stored, so that they outlast
 * a crash of the backend; and signed for one data folder, so that they open no other account's.
 */
export function createExternalSessions(bootstrapSecret: string | undefined, dataFolder: string) {
  let account: Claims['user'] | undefined;
  const sign = (secret: string, text: string) =>
    createHmac('sha256', secret).update(`${dataFolder}\n${text}`).digest('base64url');

  function open(headers: IncomingHttpHeaders, user: Claims['user']): ExternalSession {
    if (!bootstrapSecret || !isSameSecret(String(headers[BOOTSTRAP_SECRET_HEADER]), bootstrapSecret)) {
      throw new ApiError('FORBIDDEN', 'Only the host opens sessions');
    }
    const claims: Claims = { user, csrf: randomBytes(16).toString('hex'), expiresAtMs: Date.now() + SESSION_MS };
    const text = Buffer.from(JSON.stringify(claims)).toString('base64url');
    const access_token = `${text}.${sign(bootstrapSecret, text)}`;
    return { access_token, csrf_token: claims.csrf, expires_at_ms: claims.expiresAtMs };
  }

  function readClaims(headers: IncomingHttpHeaders): Claims | undefined {
    const [, text, signature = ''] = /^Bearer ([\w-]+)\.([\w-]+)$/.exec(headers.authorization ?? '') ?? [];
    if (!bootstrapSecret || !text || !isSameSecret(signature, sign(bootstrapSecret, text))) return undefined;
    const claims: Claims = JSON.parse(Buffer.from(text, 'base64url').toString());
    const hasCsrf = headers[CSRF_HEADER] === claims.csrf && headers.cookie === `${CSRF_COOKIE}=${claims.csrf}`;
    return hasCsrf && claims.expiresAtMs > Date.now() ? claims : undefined;
  }

  /** A socket outlives the session that opened it: a sign-out ends this whole process. */
  function findSession(headers: IncomingHttpHeaders): BrowserSession | undefined {
    const claims = readClaims(headers);
    account = claims?.user ?? account;
    return claims && { origin: null, watch: () => () => {} };
  }

  const routes: Route[] = [
    route('POST', EXTERNAL_SESSIONS_PATH, { access: 'desktop', body: userSchema }, ({ request, body }) =>
      open(request.headers, body),
    ),
    route('GET', '/api/auth/user', {}, ({ request }) => {
      const user = readClaims(request.headers)?.user;
      return new RawAnswer((response) => sendJson(response, 200, { success: user !== undefined, user }));
    }),
    route('GET', '/api/system/current-user', {}, ({ request }) => readClaims(request.headers)?.user),
  ];

  // The account is known from its first call, which is before any window can hear an event.
  return { findSession, routes, getUser: () => account };
}
