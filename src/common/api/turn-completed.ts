/*
 * Turns a turn-completed record of uncertain spelling and completeness into a full
 * `TurnCompletedEvent`. The converter makes the runtime first, because its turn id is a fallback
 * for the event's own, and leaves the last message to a helper. Where both spellings arrive, the
 * underscored one wins. Defaults are chosen with `??`, so a given `false`, `0` or empty text is
 * kept.
 */
import type { ConversationRuntimeState } from '../records/conversation.ts';
import type { TurnCompletedEvent, TurnLastMessage } from '../records/turn.ts';

/**
 * Works through the key one underscore at a time: `can_send_message` becomes `can` plus the
 * capitalised `sendMessage`, thus `canSendMessage`. A key without an underscore stays as it is.
 */
type CamelCase<Key> = Key extends `${infer Head}_${infer Tail}` ? `${Head}${Capitalize<CamelCase<Tail>>}` : Key;

/** A record as it may arrive: each field can be missing, null, or spelled in camel case. */
type Loose<Shape> = { [Key in keyof Shape as Key | CamelCase<Key>]?: Shape[Key] | null };

/**
 * `Loose` reaches one level deep, so the nested records are taken out and put back loosened
 * themselves.
 */
export type ApiTurnCompleted = Loose<
  Omit<TurnCompletedEvent, 'runtime' | 'model' | 'last_message'> & {
    conversation_id: string;
    runtime: Loose<ConversationRuntimeState>;
    model: Loose<TurnCompletedEvent['model']>;
    last_message: Loose<TurnLastMessage>;
  }
>;

export function fromApiTurnCompleted(raw: ApiTurnCompleted): TurnCompletedEvent {
  const runtime = toRuntime(raw.runtime ?? {});
  const model = raw.model ?? {};
  // A missing status is shown as finished, but it is no proof that the agent waits for input.
  const saysFinished = raw.status === 'finished';
  return {
    session_id: raw.session_id ?? raw.sessionId ?? raw.conversation_id ?? '',
    turn_id: raw.turn_id ?? raw.turnId ?? runtime.turn_id ?? '',
    status: raw.status ?? 'finished',
    state: raw.state ?? (saysFinished ? 'ai_waiting_input' : 'unknown'),
    detail: raw.detail ?? '',
    can_send_message: raw.can_send_message ?? raw.canSendMessage ?? saysFinished,
    runtime,
    workspace: raw.workspace ?? '',
    model: {
      platform: model.platform ?? '',
      name: model.name ?? '',
      use_model: model.use_model ?? model.useModel ?? '',
    },
    last_message: toLastMessage(raw.last_message ?? raw.lastMessage ?? {}),
  };
}

/**
 * An empty record gives an idle runtime that accepts messages, whereas the event's own flag falls
 * back to whether the status says finished.
 */
function toRuntime(raw: Loose<ConversationRuntimeState>): ConversationRuntimeState {
  return {
    state: raw.state ?? 'idle',
    can_send_message: raw.can_send_message ?? raw.canSendMessage ?? true,
    has_task: raw.has_task ?? raw.hasTask ?? false,
    task_status: raw.task_status ?? raw.taskStatus ?? undefined,
    is_processing: raw.is_processing ?? raw.isProcessing ?? false,
    pending_confirmations: raw.pending_confirmations ?? raw.pendingConfirmations ?? 0,
    turn_id: raw.turn_id ?? raw.turnId ?? null,
    supports_midturn_delivery: raw.supports_midturn_delivery ?? raw.supportsMidturnDelivery ?? false,
  };
}

/**
 * Without a creation time the moment of conversion is used, so converting the same record twice
 * can give different times.
 */
function toLastMessage(raw: Loose<TurnLastMessage>): TurnLastMessage {
  return {
    id: raw.id ?? undefined,
    type: raw.type ?? undefined,
    content: raw.content ?? null,
    status: raw.status ?? undefined,
    created_at: raw.created_at ?? raw.createdAt ?? Date.now(),
  };
}
