import { useEffect, useEffectEvent, useState } from 'react';
import { useLocation } from 'react-router';
import { isRecord } from '../../../../common/values.ts';
import { onPageEvent } from '../../../base/platform/page-events.ts';
import { firstText } from '../../../base/values/fields.ts';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { CHAT_MESSAGE_JUMP_EVENT } from '../../../state/messages/message-jump.ts';

const TARGET_HIGHLIGHT_MS = 2400;

/** A list that is drawn anew, as when a team changes its view, must not jump once more. Going back makes a new state. */
const answeredStates = new WeakSet<object>();

interface Target {
  messageId: string;
  msgId?: string;
}

/**
 * Answers the jump event and the route's `targetMessageId`, and loads the message if need be. Gives the row to show
 * and highlight, as a new value for each jump.
 */
export function useJump(): { rowId: string } | undefined {
  const { conversationId, store, loader } = useOpenMessages();
  const state: unknown = useLocation().state;
  // A page with several lists is told which of them is meant.
  const isMeant = isRecord(state) && (state.conversationId ?? conversationId) === conversationId;
  const routeTarget = isMeant ? firstText(state.targetMessageId) : undefined;
  const [target, setTarget] = useState<Target>();
  const [highlight, setHighlight] = useState<{ rowId: string }>();

  useEffect(() => {
    if (!routeTarget || !isRecord(state) || answeredStates.has(state)) return;
    answeredStates.add(state);
    setTarget({ messageId: routeTarget });
  }, [state, routeTarget]);

  useEffect(
    () =>
      onPageEvent(CHAT_MESSAGE_JUMP_EVENT, (detail) => {
        if (detail?.conversation_id === conversationId) setTarget({ ...detail });
      }),
    [conversationId],
  );

  const jump = useEffectEvent(async ({ messageId, msgId }: Target, signal: AbortSignal) => {
    // A row that was streamed into this window has an id of its own; only its message id is the stored one.
    const find = (messageKey?: string) =>
      store.snapshot().find(({ id }) => id === messageId) ??
      store.snapshot().find(({ msg_id }) => msg_id && msg_id === messageKey);
    const row = find(msgId) ?? find((await loader.loadAround(messageId))?.msg_id);
    if (row && !signal.aborted) setHighlight({ rowId: row.id });
  });

  useEffect(() => {
    const jumping = new AbortController();
    if (target) void jump(target, jumping.signal);
    return () => jumping.abort();
  }, [target]);

  useEffect(() => {
    const timer = highlight && setTimeout(() => setHighlight(undefined), TARGET_HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlight]);

  return highlight;
}
