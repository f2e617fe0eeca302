/*
 * Brings text payloads of uncertain shape into one form and joins the pieces of a streamed text.
 * Several spellings of the sender's fields are read into one name each. Absent fields are dropped,
 * so that joining two pieces by spread does not overwrite earlier values with undefined.
 */
import type { CronTriggerMeta, TextMessageContent } from '../../../common/records/message.ts';
import { isRecord, parseJson, withoutAbsent } from '../../../common/values.ts';
import { firstText } from '../../base/values/fields.ts';

interface TextOptions {
  replace?: boolean;
}

/** Reads the text payload of a frame or a stored row: a record, the JSON text of one, or plain text. */
export function parseTextContent(value: unknown, options: TextOptions = {}): TextMessageContent {
  const parsed = typeof value === 'string' ? parseJson(value) : value;
  // Only a record is unpacked. Text that parses to something else, such as `[1]`, is kept as it
  // came.
  return normalizeTextContent(isRecord(parsed) ? parsed : { content: value }, options);
}

function normalizeTextContent(record: Record<string, unknown>, { replace }: TextOptions): TextMessageContent {
  return withoutAbsent<TextMessageContent>({
    content: String(record.content ?? ''),
    replace: replace || record.replace === true || undefined,
    cronMeta: isCronTriggerMeta(record.cronMeta) ? record.cronMeta : undefined,
    teammateMessage: Boolean(record.teammateMessage || record.teammate_message) || undefined,
    senderName: firstText(record.senderName, record.sender_name, record.from_name),
    senderAgentType: firstText(record.senderAgentType, record.sender_backend, record.senderBackend),
    senderConversationId: firstText(
      record.senderConversationId,
      record.sender_conversation_id,
      record.senderConversationID,
    ),
  });
}

/** Joins two consecutive pieces of one streamed text. */
export function mergeTextContent(earlier: TextMessageContent, later: TextMessageContent): TextMessageContent {
  // The earlier `replace` must not stick to the joined text. "ab" and "c" give "abc", or just "c"
  // when the later piece replaces.
  const { replace: _replace, ...kept } = earlier;
  return { ...kept, ...later, content: later.replace ? later.content : earlier.content + later.content };
}

/**
 * One missing or mistyped field rejects the whole, so an empty record leaves no `cronMeta`.
 */
function isCronTriggerMeta(value: unknown): value is CronTriggerMeta {
  return (
    isRecord(value) &&
    value.source === 'cron' &&
    typeof value.cron_job_id === 'string' &&
    typeof value.cron_job_name === 'string' &&
    typeof value.triggered_at === 'number'
  );
}
