/*
 * Cuts the params of requests and notices down to what the client's debug log may show. Requests
 * are summarized by method, notices by the fields they happen to have; both build on two helpers
 * that give undefined for values of another shape, so odd input never throws here.
 */
import { isRecord } from '../../../common/values.ts';

/** For the log: sizes and places, never listings or what the user typed. */
export function summarizeRequestParams(method: string, params: unknown): object | undefined {
  if (!isRecord(params)) return undefined;
  switch (method) {
    case 'fs/subscribe':
    case 'fs/unsubscribe':
      return { targets: lengthOf(params.targets) };
    case 'fs/mkdir':
      return { dir: formatRefForLog(params.dir) };
    case 'fs/remove':
      return { target: formatRefForLog(params.target) };
    case 'fs/rename':
      return { from: formatRefForLog(params.from), to: formatRefForLog(params.to) };
    case 'fs/search':
      return { roots: lengthOf(params.roots), query_len: lengthOf(params.query), limit: params.limit };
    case 'fs/searchCancel':
      return { search_id: params.search_id };
    default:
      // A method without a case is logged by its name alone, so new params stay out of the log
      // until a case is added.
      return undefined;
  }
}

export function summarizeNotificationParams(params: unknown): object | undefined {
  if (!isRecord(params)) return undefined;
  const { target, entries, changes } = params;
  return { target: formatRefForLog(target), entries: lengthOf(entries), changes: lengthOf(changes) };
}

/**
 * { pe_id: 'p', relative_path: 'a/b' } becomes 'p:a/b'; without a pe_id there is no text.
 */
function formatRefForLog(ref: unknown): string | undefined {
  return isRecord(ref) && ref.pe_id ? `${ref.pe_id}:${ref.relative_path}` : undefined;
}

/**
 * Counts the items of an array or the characters of a string: 'abc' gives 3.
 */
function lengthOf(value: unknown): number | undefined {
  return Array.isArray(value) || typeof value === 'string' ? value.length : undefined;
}
