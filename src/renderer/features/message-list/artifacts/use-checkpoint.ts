import { useEffect, useReducer, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { TaskCheckpoint } from '../../../../common/records/conversation.ts';

const { conversation, realtime } = ipcBridge;

/** The point at which the conversation's latest task has paused, if it can go on from there. */
export function useCheckpoint(conversation_id: string, onResumed: () => void) {
  const [checkpoint, setCheckpoint] = useState<TaskCheckpoint>();
  const [hasFailed, setFailed] = useState(false);
  const [isResuming, setResuming] = useState(false);
  const [request, reload] = useReducer((count: number) => count + 1, 1);

  useEffect(() => realtime.reconnected.on(() => reload()), []);
  useEffect(
    () => conversation.turnCompleted.on(({ session_id }) => session_id === conversation_id && reload()),
    [conversation_id],
  );

  useEffect(() => {
    let isLatest = true;
    setFailed(false);
    conversation.getTaskCheckpoint.invoke({ conversation_id, task_id: 'latest' }).then(
      (answer) => isLatest && setCheckpoint(answer?.status === 'paused_continuable' ? answer : undefined),
      () => isLatest && setFailed(true),
    );
    return () => {
      isLatest = false;
    };
  }, [conversation_id, request]);

  async function resume(): Promise<void> {
    if (!checkpoint || isResuming) return;
    setResuming(true);
    try {
      await conversation.resumeTask.invoke({ conversation_id, task_id: checkpoint.id });
      setCheckpoint(undefined);
      onResumed();
    } catch {
      setFailed(true);
    }
    setResuming(false);
  }

  return { checkpoint, hasFailed, isResuming, reload, resume };
}
