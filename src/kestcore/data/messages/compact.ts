import { isRecord } from '../../../common/values.ts';
import type { MessageRow } from './row.ts';

const MAX_TEXT_LENGTH = 4096;
const MAX_LIST_LENGTH = 50;

/**
 * The short form of a row for compact pages, or nothing when the row goes out whole. Only agent tool calls are
 * shortened, because only their card can ask for the rest.
 */
export function compactContent({ type, content }: MessageRow): object | undefined {
  if (type !== 'acp_tool_call' || !isRecord(content) || !isRecord(content.update)) return undefined;
  const items: unknown[] = Array.isArray(content.update.content) ? content.update.content : [];
  // A call made of diffs is drawn as file changes, which a shortened one would no longer be.
  if (items.length > 0 && items.every((item) => isRecord(item) && item.type === 'diff')) return undefined;

  let isTruncated = false;
  function shorten(value: unknown): unknown {
    if (typeof value === 'string' && value.length > MAX_TEXT_LENGTH) {
      isTruncated = true;
      return value.slice(0, MAX_TEXT_LENGTH).toWellFormed();
    }
    if (Array.isArray(value)) {
      isTruncated ||= value.length > MAX_LIST_LENGTH;
      return value.slice(0, MAX_LIST_LENGTH).map(shorten);
    }
    // Half a diff would show changes that were never made.
    if (!isRecord(value) || value.type === 'diff') return value;
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, shorten(entry)]));
  }

  const update = shorten(content.update);
  return isTruncated ? { ...content, update, _compact: { truncated: true } } : undefined;
}
