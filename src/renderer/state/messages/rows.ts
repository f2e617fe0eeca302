/*
 * Holds the read-only list type for a conversation's rows, along with small pure checks on rows
 * that decide by their fields and change nothing they are given.
 */
import type { ChatMessage, ChatMessageKind } from '../../../common/records/message.ts';

export type Rows = readonly ChatMessage[];

/** The last statuses of a call, as the three kinds of tool rows spell them. */
const ENDED_CALL_STATUSES = new Set(['completed', 'failed', 'error', 'canceled', 'Success', 'Error', 'Canceled']);

export function hasCallEnded(status: string | undefined): boolean {
  return status !== undefined && ENDED_CALL_STATUSES.has(status);
}

export function isKind<Kind extends ChatMessageKind>(
  row: ChatMessage,
  kind: Kind,
): row is ChatMessage & ChatMessage<Kind> {
  return row.type === kind;
}

/**
 * The backend's id wins; the one from the stream only fills in while the first is null or
 * undefined.
 */
export function turnIdOf({ backend_turn_id, streamedTurnId }: ChatMessage): string | undefined {
  return backend_turn_id ?? streamedTurnId;
}

/** Plans have a bar of their own. */
export function isListed(row: ChatMessage): boolean {
  return !row.hidden && row.type !== 'available_commands' && row.type !== 'plan';
}

/**
 * A row without a time counts as 0 and so sorts before the dated ones.
 */
export function byCreation(a: { created_at?: number }, b: { created_at?: number }): number {
  return (a.created_at ?? 0) - (b.created_at ?? 0);
}

/**
 * Elements are compared by identity, so a copied row counts as a change even with equal content.
 * An absent list and an empty one differ.
 */
export function haveSameElements(a: readonly unknown[] | undefined, b: readonly unknown[] | undefined): boolean {
  return a === b || (a?.length === b?.length && (a ?? []).every((element, index) => element === b?.[index]));
}

export function isTextMessage(row: ChatMessage): row is ChatMessage<'text'> {
  return row.type === 'text' && typeof row.content?.content === 'string';
}
