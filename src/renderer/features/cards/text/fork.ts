/*
 * Decides whether a message can be forked, and carries the fork out. The request runs in a
 * transition, which gives the caller a busy flag until it settles. On success a history refresh is
 * announced, the app moves to the new conversation and its runtime is started ahead. On failure
 * the app stays where it is, and a code found in the error's message chooses the text of the
 * toast.
 */
import { useTransition } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { blurActiveElement } from '../../../base/keyboard/focus.ts';
import { awaitField, isTypedAhead } from '../../../base/keyboard/typed-ahead.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { conversationPath, navigateFromHere } from '../../../base/navigation/navigation.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { eventBus } from '../../../state/events/event-bus.ts';

/**
 * The first code contained in the message wins. None of these is part of another, so their order
 * is free; a code that contains a shorter one would have to stand before it.
 */
const REFUSAL_KEYS = Object.entries({
  FORK_TURN_IN_FLIGHT: 'messages.fork.errorTurnInFlight',
  FORK_PARENT_UNBOUND: 'messages.fork.errorParentUnbound',
  FORK_POINT_UNSUPPORTED: 'messages.fork.errorPointUnsupported',
  FORK_UNSUPPORTED: 'messages.fork.errorUnsupported',
});

export function canForkMessage(
  capability: Conversation['fork_capability'],
  row: { isLastMessage?: boolean; hasForkAnchor?: boolean },
): boolean {
  // For the last message any capability will do, even one whose at_turn is false. An earlier one
  // needs both at_turn and an anchor.
  return Boolean(capability && (row.isLastMessage || (capability.at_turn && row.hasForkAnchor)));
}

export function useForkConversation(conversationId: string) {
  const [isForking, startFork] = useTransition();
  return { isForking, fork: (messageId: string) => startFork(() => forkConversation(conversationId, messageId)) };
}

/** Opens a copy of the conversation that ends with this message, or says why there can be none. */
async function forkConversation(conversation_id: string, message_id: string): Promise<void> {
  // Taken at the click, before anything is awaited, not when the answer arrives.
  const navigate = navigateFromHere();
  // The fork's button loses the focus, too: a blank among the words would make another copy.
  blurActiveElement();
  // Begins before the request so that it covers the whole wait. Only the catch below stops it;
  // after a success it is left running.
  const stopAwaiting = awaitField();
  try {
    const { id } = await ipcBridge.conversation.fork.invoke({ conversation_id, message_id });
    // An answer without an id is treated like a refusal, so the app never navigates to a
    // conversation without one.
    if (!id) throw new Error('fork returned no conversation');
    eventBus.emit('chat.history.refresh');
    navigate(conversationPath(id));
    // Only a head start: the fork's page reports an agent that cannot start.
    ipcBridge.conversation.ensureRuntime.invoke({ conversation_id: id }).catch(() => {});
  } catch (error) {
    console.error('Failed to fork conversation:', error);
    toast.error(forkErrorText(error));
    stopAwaiting();
    if (isTypedAhead()) eventBus.emit('sendbox.focus', conversation_id);
  }
}

export function forkErrorText(error: unknown): string {
  const message = getErrorMessage(error);
  // Without a match the empty array leaves key undefined, and the generic key steps in. The
  // message is passed along either way, for texts that quote it.
  const [, key = 'messages.fork.errorGeneric'] = REFUSAL_KEYS.find(([code]) => message.includes(code)) ?? [];
  return i18n.t(key, { message });
}
