import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import { useConversationRuntimeView } from '../../../state/conversations/runtime-gate.ts';
import { getAgentErrorMessage } from '../../../state/failures/word.ts';
import { useMessageStore } from '../../../state/messages/use-messages.ts';
import { MessageList } from '../../message-list/MessageList.tsx';
import { ConversationPlanBar } from '../plan/ConversationPlanBar.tsx';
import { followLatestPlan } from '../plan/recover-plan.ts';
import { followOpenRequests } from '../requests/follow-requests.ts';
import { AcpSendBox } from '../sending/AcpSendBox.tsx';
import { KestrixSendBox } from '../sending/KestrixSendBox.tsx';
import { followStream } from '../stream/follow-stream.ts';
import styles from './ChatColumn.module.css';
import type { OpenChat } from './open-chat.ts';

/** A conversation whose agent can be spoken to: its rows as they come, the running plan and the composer. */
export function LiveChat({ emptySlot, ...chat }: Omit<OpenChat, 'runtime'> & { emptySlot: ReactNode }) {
  const { t } = useTranslation();
  const { id, type, agent } = chat;
  const store = useMessageStore();
  const runtime = useConversationRuntimeView(id).view;
  const { isProcessing, activeTurnId } = runtime;
  const isWaiting = useStore(conversationMarks, (marks) => marks.waitingConfirmationConversationIds.has(id));

  const reportFailedStart = useEffectEvent((error: unknown) => {
    // Any other agent's failure is told by the turn that needs it, with advice.
    if (type === 'kestrix') toast.error(getAgentErrorMessage(error, t));
  });

  useEffect(() => followStream(id, type, store), [id, type, store]);
  useEffect(() => followOpenRequests(id, store), [id, store]);
  useEffect(() => (activeTurnId ? followLatestPlan(id, store) : undefined), [id, store, activeTurnId]);
  useEffect(() => agent.follow((error) => reportFailedStart(error)), [agent]);

  const SendBox = type === 'kestrix' ? KestrixSendBox : AcpSendBox;
  return (
    <>
      {/* The agent's question appears among the rows, of which a screen reader says nothing by itself. */}
      <p role="status" className={styles.spoken}>
        {isWaiting && t('conversation.taskSurface.activity.waitingInput')}
      </p>
      <MessageList isProcessing={isProcessing} emptySlot={emptySlot} />
      <ConversationPlanBar isProcessing={isProcessing} activeTurnId={activeTurnId} />
      <SendBox chat={{ ...chat, runtime }} />
    </>
  );
}
