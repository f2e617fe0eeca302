/*
 * Turns one frame of the response stream into the row that it adds or changes, or into undefined
 * when it has none. The frame's type picks the kind of row and how its content is shaped; `toRow`
 * then adds the envelope of ids, time and position. Nothing is remembered between calls, so
 * whether a row is new or belongs to an earlier one is decided later, when it is merged. For that,
 * text and thinking with an offset carry a piece that tells their place.
 */
import {
  type ChatMessage,
  type ChatMessageKind,
  MESSAGE_POSITIONS,
  type MessageContents,
  type MessageEnvelope,
  TEXT_MESSAGE_STATUSES,
} from '../../../common/records/message.ts';
import type { ResponseStreamEvent, StreamFrameType, StreamPayloads } from '../../../common/records/stream.ts';
import type { TipsMessageContent } from '../../../common/records/tip.ts';
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { asText, firstText, oneOf } from '../../base/values/fields.ts';
import { generateId } from '../../base/values/id.ts';
import { parseTextContent } from './text-content.ts';
import { normalizeTipError } from './tip-error.ts';

/** The chats act on some of these themselves. */
const FRAMES_WITHOUT_ROW = new Set<StreamFrameType>([
  'available_commands',
  'slash_commands_updated',
  'start',
  'finish',
  'thought',
  'skill_suggest',
  'cron_trigger',
  'info',
  'system',
  'acp_model_info',
  'acp_config_option',
  'config_changed',
  'codex_model_info',
  'acp_context_usage',
  'request_trace',
  'teammate_message',
]);

/** The row that a streamed frame adds or changes, to be handed to `addOrUpdateMessage`. */
export function toChatMessage(frame: ResponseStreamEvent): ChatMessage | undefined {
  switch (frame.type) {
    case 'error':
      return toRow(frame, 'tips', toErrorTip(frame.data), { position: 'center' });
    case 'tips': {
      const tip = toTip(frame.data);
      return toRow(frame, 'tips', tip, {
        position: 'center',
        id: tip.supersedes_key && `tip:${tip.supersedes_key}`,
        hidden: frame.hidden ? true : undefined,
      });
    }
    case 'text':
    case 'content':
    case 'user_content':
      return toTextRow(frame);
    case 'thinking': {
      // `duration` wins where both are given. The content defaults to an empty text, so a frame
      // that brings only a status still makes a valid row.
      const { content = '', subject, duration = frame.data.duration_ms, status } = frame.data;
      const thinking = withoutAbsent({ content, subject, duration, status });
      return toRow(frame, 'thinking', thinking, { piece: toPiece(frame, content) });
    }
    case 'plan': {
      // The turn's id is spread in only when the frame has one, or undefined would overwrite an id
      // in the data.
      const plan = { ...frame.data, ...withoutAbsent({ turn_id: frame.turn_id }) };
      return toRow(frame, 'plan', plan, { id: `plan:${frame.msg_id}` });
    }
    case 'acp_terminal_output':
      // Terminals of the same message need ids of their own: message m with terminal t gives
      // `term:m:t`.
      return toRow(frame, frame.type, frame.data, { id: `term:${frame.msg_id}:${frame.data.terminal_id ?? ''}` });
    case 'agent_status':
      return toRow(frame, frame.type, frame.data, { position: 'center' });
    case 'tool_group':
      // An explicit undefined overrides the default `left`, so a tool group has no position at
      // all.
      return toRow(frame, frame.type, frame.data, { position: undefined });
    case 'tool_call':
    case 'permission':
    case 'ask':
    case 'acp_permission':
    case 'acp_tool_call':
      return toRow(frame, frame.type, frame.data);
    default:
      // Both ways end in undefined, which `addOrUpdateMessage` ignores; only an unlisted type is
      // worth a warning.
      if (FRAMES_WITHOUT_ROW.has(frame.type)) return undefined;
      console.warn(
        `[transformMessage] Unsupported message type '${frame.type}'. All non-standard message types should be pre-processed by respective AgentManagers.`,
      );
      return undefined;
  }
}

/** An error tip ends its turn, as an "error" frame does. */
export function isErrorTipsEvent(frame: ResponseStreamEvent): boolean {
  return frame.type === 'tips' && isRecord(frame.data) && frame.data.type === 'error';
}

/**
 * An `id` of undefined falls back to a generated one, because a default applies to it. The other
 * fields are spread over the envelope, so undefined there removes a default. A frame without a
 * time gets the current one.
 */
function toRow<Kind extends ChatMessageKind>(
  { msg_id, conversation_id, turn_id: streamedTurnId, created_at = Date.now() }: ResponseStreamEvent,
  type: Kind,
  content: MessageContents[Kind],
  { id = generateId(), ...fields }: Partial<MessageEnvelope> = {},
): ChatMessage<Kind> {
  const envelope: MessageEnvelope = { id, msg_id, conversation_id, streamedTurnId, created_at, position: 'left' };
  return { ...withoutAbsent({ ...envelope, ...fields }), type, content };
}

function toTextRow(frame: ResponseStreamEvent<'text' | 'content' | 'user_content'>): ChatMessage<'text'> {
  const content = parseTextContent(frame.data, { replace: frame.replace === true });
  // An unknown position such as `up` falls back to the side that the frame's type implies. A
  // replacing text gets no piece, since its offset would fit it into the very text it is to
  // replace.
  return toRow(frame, 'text', content, {
    position: oneOf(MESSAGE_POSITIONS, frame.position) ?? (frame.type === 'user_content' ? 'right' : 'left'),
    status: oneOf(TEXT_MESSAGE_STATUSES, frame.status),
    hidden: frame.hidden ? true : undefined,
    piece: content.replace ? undefined : toPiece(frame, content.content),
  });
}

function toPiece({ offset }: ResponseStreamEvent, text: string) {
  // Offset 0 is a real place, the start of the text, so only a missing offset means no piece.
  return offset === undefined ? undefined : { offset, text };
}

function toErrorTip(data: StreamPayloads['error']): TipsMessageContent {
  // A record shows its message and plain text shows itself. Anything else is shown as JSON, so `{
  // n: 1 }` reads `{"n":1}`.
  const content = asText(isRecord(data) ? data.message : data) ?? JSON.stringify(data);
  return withoutAbsent<TipsMessageContent>({ content, type: 'error', error: normalizeTipError(data) });
}

function toTip(data: StreamPayloads['tips']): TipsMessageContent {
  const { content, type = 'warning' } = data;
  // An error object with usable details comes first. Otherwise the tip's own fields are read with
  // its content as the message: content "No" and code "X" give `{ message: 'No', code: 'X' }`. The
  // result is kept only for tips of type `error`.
  const error = normalizeTipError(data.error) ?? normalizeTipError({ ...data, message: content });
  return withoutAbsent({
    content,
    type,
    code: asText(data.code),
    params: isRecord(data.params) ? data.params : undefined,
    error: type === 'error' ? error : undefined,
    supersedes_key: firstText(data.supersedes_key),
  });
}
