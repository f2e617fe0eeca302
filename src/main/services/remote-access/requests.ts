/*
 * Holds the rules that the remote server applies to a request: which cookie carries the session,
 * which paths need one or stay closed, and which host calls may pass. The path tests expect a
 * decoded path without its query.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { REMOTE_BRIDGE_NAMES } from '../../../common/bridge/protocol.ts';
import { isRecord } from '../../../common/values.ts';
import { refuseWith as json } from '../../base/http/refusal.ts';
import { readBody } from '../../base/http/server.ts';

const COOKIE = 'orvel-remote-session';
/**
 * Under /api/auth/ only exactly /api/auth/user stays open: the lookahead ends in $, so
 * /api/auth/user/x is refused.
 */
const FORBIDDEN_PATH = /^\/api\/(auth\/(?!user$)|webui|remote\/|ws-token$)|^\/(login|logout|ws)$/;
const READING_COMMERCE: readonly unknown[] = ['wallet', 'usage', 'redemptions'];

export function sessionOf({ headers }: IncomingMessage): string {
  const parts = (headers.cookie ?? '').split(';').map((part) => part.trim());
  return parts.find((part) => part.startsWith(`${COOKIE}=`))?.slice(COOKIE.length + 1) ?? '';
}

export function setSessionCookie(response: ServerResponse, sessionId: string, lifetimeMs: number): void {
  response.setHeader(
    'set-cookie',
    `${COOKIE}=${sessionId}; HttpOnly; SameSite=Strict; Path=/; Max-Age=${lifetimeMs / 1000}`,
  );
}

export function needsSession(path: string): boolean {
  return /^\/api\/|^\/(login|logout|ws)$/.test(path);
}

/** Takes the decoded path. */
export function isForbidden(path: string): boolean {
  return FORBIDDEN_PATH.test(path);
}

export function isAllowedCall(name: unknown, data: unknown): name is string {
  if (typeof name !== 'string' || !REMOTE_BRIDGE_NAMES.has(name)) return false;
  // The commerce call covers several actions under one name, so its kind decides; data without a
  // listed kind is refused.
  return name !== 'rezu-account.commerce' || (isRecord(data) && READING_COMMERCE.includes(data.kind));
}

export function refuse(response: ServerResponse, status: number, code?: string): void {
  json(response, status, { success: false, code });
}

/** Nothing when it is longer than the limit. The connection stays whole, for the refusal. */
export async function readText(request: IncomingMessage, maxBytes: number): Promise<string | undefined> {
  return (await readBody(request.iterator({ destroyOnReturn: false }), maxBytes))?.toString();
}
