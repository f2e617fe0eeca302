import { parseJson } from '../values.ts';
import { isPage } from './address.ts';
import { brandCatalogDisplay } from './brand.ts';
import { BackendHttpError } from './error.ts';
import { type HttpMethod, readAnswer, readErrorText, sendJson } from './exchange.ts';
import { previewForLog, redactForLog } from './redact.ts';
import { isAuthenticationPath, refreshSession } from './session.ts';

const CATALOG_PATH = /^\/api\/(assistants|agents)([/?]|$)/;
const LOGGED_BODY_LENGTH = 500;
/** For calls that take turns, since an answer that is lost would hold up all that follow. */
export const QUEUED_CALL_TIMEOUT_MS = 20_000;

export interface RequestOptions {
  headers?: Record<string, string>;
  /** Failures that the caller expects; they are logged at debug level only. */
  silentStatuses?: readonly number[];
  responseType?: 'blob';
  /** Without it, a call waits for as long as the connection holds. */
  timeoutMs?: number;
  /** For texts that will be edited and saved, in which the product's name must not replace the user's words. */
  isVerbatim?: boolean;
}

/** One call to the backend. Throws `BackendHttpError` when it refuses, and the platform's error when it is away. */
export async function httpRequest(
  method: HttpMethod,
  path: string,
  body?: unknown,
  options: RequestOptions = {},
): Promise<unknown> {
  const label = `[httpBridge] ${method} ${path}`;
  const headers = { ...options.headers, ...(!isPage() && globalThis.__orvelCoreHeaders?.()) };
  console.debug(label, previewForLog(body, LOGGED_BODY_LENGTH));

  const signal = options.timeoutMs ? AbortSignal.timeout(options.timeoutMs) : undefined;
  let response = await sendJson(method, path, body, headers, signal);
  if (response.status === 401 && !isAuthenticationPath(path)) {
    console.debug(`${label} → 401, attempting session refresh`);
    if (await refreshSession()) {
      console.debug(`[httpBridge] session refreshed, replaying ${method} ${path}`);
      response = await sendJson(method, path, body, headers, signal);
    }
  }

  const { status } = response;
  if (!response.ok) {
    const text = await readErrorText(response);
    // A proxy's page holds no words for people.
    const isPageOfProxy = response.headers.get('content-type')?.startsWith('text/html');
    const errorBody = parseJson(text) ?? (isPageOfProxy ? '' : text);
    if (options.silentStatuses?.includes(status)) {
      console.debug(`${label} → ${status} (silenced)`, redactForLog(errorBody));
    } else {
      console.error(`${label} → ${status}`, redactForLog(errorBody));
    }
    throw new BackendHttpError({ method, path, status, body: errorBody });
  }

  console.debug(`${label} → ${status} OK`);
  if (options.responseType === 'blob') return response.blob();
  const answer = await readAnswer(response);
  return CATALOG_PATH.test(path) && !options.isVerbatim ? brandCatalogDisplay(answer) : answer;
}
