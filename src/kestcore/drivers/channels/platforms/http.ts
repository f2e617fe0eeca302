import type { z } from 'zod';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { RateLimit, Refusal } from '../platform.ts';

export const REQUEST_TIMEOUT_MS = 30_000;

/** The address that `KESTCORE_<PLATFORM>_API_URL` names in place of the real one. */
export function readAddressSetting(platform: string): string | undefined {
  return process.env[`KESTCORE_${platform.toUpperCase()}_API_URL`]?.replace(/\/+$/, '') || undefined;
}

/**
 * A platform says "no" in words of its own. What comes without them is from somebody on the way, such as the filter of a
 * network, and may be gone at the next try.
 */
export function toFailure(status: number, words: unknown): Error {
  if (typeof words !== 'string') return new Error(`The platform answered with status ${status}`);
  const isRefusal = status >= 400 && status < 500 && ![408, 409, 429].includes(status);
  return isRefusal ? new Refusal(words) : new Error(words);
}

export function readAnswer<Answer>(schema: z.ZodType<Answer>, answer: unknown): Answer {
  const parsed = schema.safeParse(answer);
  if (!parsed.success) throw new Error("The platform's answer cannot be read");
  return parsed.data;
}

interface JsonRequest {
  signal: AbortSignal;
  /** Makes the request a POST. */
  body?: object;
  headers?: Record<string, string>;
  timeoutMs?: number;
  /** For a platform that asks for a pause in its own words. */
  isRateLimit?(answer: unknown): boolean;
}

export async function requestJson<Answer>(
  url: string,
  schema: z.ZodType<Answer>,
  request: JsonRequest,
): Promise<Answer> {
  const { signal, body, headers, timeoutMs = REQUEST_TIMEOUT_MS, isRateLimit } = request;
  const response = await limitAnswers()(url, {
    method: body ? 'POST' : 'GET',
    headers: { 'content-type': 'application/json', accept: 'application/json', ...headers },
    body: body && JSON.stringify(body),
    signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
  });
  const answer = parseJson(await response.text());
  if (response.status === 429 || isRateLimit?.(answer)) {
    throw new RateLimit(Number(response.headers.get('retry-after')) || 1);
  }
  if (!response.ok) {
    const words = isRecord(answer) ? (answer.message ?? answer.msg ?? answer.errmsg) : undefined;
    throw toFailure(response.status, words);
  }
  return readAnswer(schema, answer);
}

/** Gives a token that is good for some minutes more, and fetches one only when there is none. */
export function cacheToken(fetchToken: () => Promise<{ token: string; lifeSeconds: number }>) {
  let cached: { token: string; renewAtMs: number } | undefined;
  return async (): Promise<string> => {
    if (!cached || Date.now() >= cached.renewAtMs) {
      const { token, lifeSeconds } = await fetchToken();
      cached = { token, renewAtMs: Date.now() + (lifeSeconds - 300) * 1_000 };
    }
    return cached.token;
  };
}

/** For clients whose log lines could hold a token. Their failures reach us as errors. */
export const SILENT_LOGGER = { trace() {}, debug() {}, info() {}, warn() {}, error() {} };
