import { useMemo } from 'react';
import { useArtifactList } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { useMessageHistory, useStreamingTailMessage } from '../../../state/messages/use-messages.ts';
import { buildArtifactItems } from '../artifacts/items.ts';
import { deriveDisplayFlags, isAwaitingReply } from '../display/flags.ts';
import { buildDisplayItems } from '../display/items.ts';

export type Display = ReturnType<typeof useDisplayItems>;

/**
 * The growing reply is an item like any other, so that it is not drawn anew when it ends. It stands here as it began,
 * and its row alone reads the live text: a piece of it changes nothing that this gives.
 */
export function useDisplayItems(isProcessing: boolean, hasMoreBefore: boolean) {
  const history = useMessageHistory(isProcessing);
  const tail = useStreamingTailMessage();
  const streaming = isProcessing ? tail : undefined;
  const artifacts = useArtifactList();

  return useMemo(() => {
    const rows = streaming ? [...history, streaming] : history;
    const items = buildDisplayItems(rows, artifacts, buildArtifactItems(artifacts, rows, hasMoreBefore));
    const flagsOf = deriveDisplayFlags({ items, rows, isProcessing, streamingId: streaming?.id });
    return { rows, items, flagsOf, isWaiting: isProcessing && isAwaitingReply(items) };
  }, [history, streaming, artifacts, isProcessing, hasMoreBefore]);
}
