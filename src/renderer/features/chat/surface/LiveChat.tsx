import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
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
import type { OpenChat } from './open-chat.ts';
import { SpokenState } from './SpokenState.tsx';

/** A conversation whose agent can be spoken to: its rows as they come, the running plan and the composer. */
export function LiveChat({ emptySlot, ...chat }: Omit<OpenChat, 'runtime'> & { emptySlot: ReactNode }) {
  const { t } = useTranslation();
  const { id, type, agent } = chat;
  const store = useMessageStore();
  const runtime = useConversationRuntimeView(id).view;
  const { isProcessing, activeTurnId } = runtime;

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
      <SpokenState isProcessing={isProcessing} />
      <MessageList isProcessing={isProcessing} emptySlot={emptySlot} />
      <ConversationPlanBar isProcessing={isProcessing} activeTurnId={activeTurnId} />
      <SendBox chat={{ ...chat, runtime }} />
    </>
  );
}
