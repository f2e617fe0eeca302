/*
 * Turns a stored row into the form that the message store holds, so that loaded and live rows can
 * be merged. The row's type decides which part of its content is rebuilt; other types pass
 * through. Tips take the longest way, since their error details may have to be worked out from the
 * text.
 */
import type { ChatMessage } from '../../../common/records/message.ts';
import type { TipsMessageContent } from '../../../common/records/tip.ts';
import { isRecord, parseJson, withoutAbsent } from '../../../common/values.ts';
import { asText, firstText, oneOf } from '../../base/values/fields.ts';
import { classifyTipErrorCode, classifyWorkspacePathError } from './history/classify-error.ts';
import { parseTextContent } from './text-content.ts';
import { normalizeTipError } from './tip-error.ts';
import { stripToolCallImagePayload } from './tool-result.ts';

const TIP_TYPES = ['success', 'warning', 'error', 'info'] as const;

/** A stored row in the form that the store holds. Rows of earlier versions keep their content as JSON text. */
export function normalizeLoadedMessage(stored: ChatMessage): ChatMessage {
  // The flag goes onto a copy, so the stored row is not changed.
  const row: ChatMessage = stored.backend_turn_id ? stored : { ...stored, isTurnless: true };
  switch (row.type) {
    case 'text':
      return { ...row, content: parseTextContent(row.content) };
    case 'tips':
      // A tip that cannot be read keeps its content as it came.
      return { ...row, content: readStoredTip(row.content) ?? row.content };
    case 'tool_group':
      // Anything but an array gives an empty group, and items that are not records are dropped.
      return { ...row, content: Array.isArray(row.content) ? row.content.filter(isRecord) : [] };
    case 'acp_tool_call':
      return { ...row, content: stripToolCallImagePayload(row.content) };
    default:
      return row;
  }
}

function readStoredTip(stored: unknown): TipsMessageContent | undefined {
  const record = typeof stored === 'string' ? parseJson(stored) : stored;
  if (!isRecord(record) || typeof record.content !== 'string') return undefined;
  const { content } = record;
  // An unknown or absent type counts as an error, so `{ content: 'x' }` goes on to the classifiers
  // below.
  const type = oneOf(TIP_TYPES, record.type) ?? 'error';
  const tip = { content, type, supersedes_key: firstText(record.supersedes_key) };
  if (type !== 'error') {
    const params = isRecord(record.params) ? record.params : undefined;
    return withoutAbsent({ ...tip, code: asText(record.code), params });
  }
  // The first reading that gives a result wins. The last one takes the record itself for the
  // error, with the tip's text as its message.
  const error =
    classifyWorkspacePathError(record, content) ??
    normalizeTipError(record.error) ??
    classifyTipErrorCode(record, content) ??
    normalizeTipError({ ...record, message: content });
  return withoutAbsent({ ...tip, error });
}
