import { useMemo } from 'react';
import { useMediaGenerationJobs } from '../../../state/media/jobs.ts';
import { useArtifactList } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { useMessageHistory, useStreamingTailMessage } from '../../../state/messages/use-messages.ts';
import { buildArtifactItems } from '../artifacts/items.ts';
import { deriveDisplayFlags, isAwaitingReply } from '../display/flags.ts';
import { buildDisplayItems } from '../display/items.ts';
import { buildMediaGenerationItems } from '../media/items.ts';
import { dropCoveredImageSlots, groupImageOutputs } from '../media/outputs.ts';

export type Display = ReturnType<typeof useDisplayItems>;

/**
 * The growing reply is an item like any other, so that it is not drawn anew when it ends. It stands here as it began,
 * and its row alone reads the live text: a piece of it changes nothing that this gives.
 */
export function useDisplayItems(conversationId: string, isProcessing: boolean, hasMoreBefore: boolean) {
  const history = useMessageHistory(isProcessing);
  const tail = useStreamingTailMessage();
  const streaming = isProcessing ? tail : undefined;
  const artifacts = useArtifactList();
  const { jobs, loadError, modelNames } = useMediaGenerationJobs(conversationId, isProcessing);

  return useMemo(() => {
    const rows = streaming ? [...history, streaming] : history;
    const mediaItems = buildMediaGenerationItems(jobs, artifacts, rows, hasMoreBefore).map((item) => ({
      ...item,
      loadError,
      modelName: modelNames.get(item.job.profileId),
    }));
    const outputs = dropCoveredImageSlots(buildArtifactItems(artifacts, rows, hasMoreBefore), mediaItems);
    const items = buildDisplayItems(rows, artifacts, groupImageOutputs(outputs), isProcessing);
    const flagsOf = deriveDisplayFlags({ items, rows, isProcessing, streamingId: streaming?.id });
    return { rows, items, flagsOf, isWaiting: isProcessing && isAwaitingReply(items) };
  }, [history, streaming, artifacts, jobs, loadError, modelNames, isProcessing, hasMoreBefore]);
}
