import { isRecord } from '../values.ts';
import { getBaseUrl } from './address.ts';

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export function sendJson(
  method: HttpMethod,
  path: string,
  body: unknown,
  headers?: Record<string, string>,
  signal?: AbortSignal,
) {
  if (body === undefined) return fetch(getBaseUrl() + path, { method, headers, signal });
  return fetch(getBaseUrl() + path, {
    method,
    signal,
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
}

/** What a successful answer stands for: its `data` when it is wrapped, and nothing when it is not JSON. */
export async function readAnswer(response: Response): Promise<unknown> {
  if (!response.headers.get('Content-Type')?.includes('application/json')) return undefined;
  const answer: unknown = await response.json();
  return isRecord(answer) && 'data' in answer ? answer.data : answer;
}

export function readErrorText(response: Response): Promise<string> {
  // The status is the failure to report, also when the body broke off.
  return response.text().catch(() => '');
}
