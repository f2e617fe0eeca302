import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { isConnectionFailure } from '../../../base/values/error-message.ts';
import { takesMidturnMessages } from '../../../state/conversations/runtime-view.ts';
import { stopActiveTurn } from '../../../state/conversations/turn-requests.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { getAgentErrorMessage } from '../../../state/failures/word.ts';
import { wrapPromptWithSelectedSkills } from '../../../state/skills/selected-skills-prompt.ts';
import type { QueuedCommand } from '../../command-queue/queue-state.ts';
import { useConversationCommandQueue } from '../../command-queue/use-command-queue.ts';
import { getDraftMessage, restoreToDraft } from '../../composer/drafts.ts';
import { sendNamed } from '../../composer/outgoing.ts';
import { setSelectedSkills } from '../../composer/selected-skills.ts';
import { mergeSendFileRefs } from '../../composer/send-files.ts';
import type { OpenChat } from '../surface/open-chat.ts';
import { type SendConditions, useSendMessage } from './use-send-message.ts';

/** What the buttons of the composer and of its queue do. */
export function useComposerActions(chat: OpenChat, conditions: SendConditions) {
  const { id, type, runtime, team } = chat;
  const { t } = useTranslation();
  const { send, execute, settle } = useSendMessage(chat, conditions);
  const queue = useConversationCommandQueue({
    conversation_id: id,
    onExecute: execute,
    isGateOpen: team?.canSendMessage,
  });
  // A team keeps what a busy member is sent in a queue of its own.
  const takesMidturn = team !== undefined || (type === 'acp' && takesMidturnMessages(runtime));
  const isWorking = team ? team.loading : runtime.isProcessing || !runtime.canSendMessage;
  // What was known of a chat when it was left may be over. Until that is read, the backend decides.
  const isBlocked = isWorking && runtime.hydrated && !takesMidturn;

  /** What is sent comes back to the draft unless `deliver` finds it a taker. */
  async function handOver(
    content: string,
    deliver: (message: Pick<QueuedCommand, 'id' | 'files' | 'sessions'>) => Promise<boolean>,
    isForLater = false,
  ): Promise<boolean> {
    const draft = getDraftMessage(id);
    const files = mergeSendFileRefs(draft.uploadFile, draft.atPath);
    const sessions = draft.sessions.length > 0 ? draft.sessions : undefined;
    const sent = { ...draft, content, quote: isForLater ? undefined : draft.quote };
    const isSent = await sendNamed(id, sent, (msgId) => deliver({ id: msgId, files, sessions }));
    if (isSent) eventBus.emit(`${type}.selected.file.clear`);
    return isSent;
  }

  async function onSend(typed: string, compose: () => Promise<string>): Promise<boolean> {
    if (!isBlocked) return handOver(typed, async (message) => send({ input: await compose(), ...message }));
    toast.warning(t('conversation.commandQueue.midturnBlocked'));
    return false;
  }

  async function onAddToDraft({ input, skillNames }: { input: string; skillNames: string[] }): Promise<boolean> {
    async function enqueue({ files, sessions }: Pick<QueuedCommand, 'files' | 'sessions'>): Promise<boolean> {
      const skillRules = await wrapPromptWithSelectedSkills('', skillNames, id);
      return queue.enqueue({ input, files, sessions, skillNames, skillRules }) !== undefined;
    }
    return handOver(input, enqueue, true);
  }

  function onStop(): Promise<void> {
    queue.withdrawPriority();
    return stop();
  }

  async function stop(): Promise<void> {
    try {
      await (team ? team.onStop() : stopActiveTurn(id));
    } catch (error) {
      console.warn('[ChatSendBox] stop request failed', error);
      if (isConnectionFailure(error)) {
        // The agent goes on.
        toast.error(getAgentErrorMessage(error, t));
        return;
      }
    }
    queue.resetActiveExecution('stop');
  }

  const interrupt = team?.onInterruptSend;
  const onInterruptSend =
    interrupt &&
    // The team has told the person of a failure; the text comes back to the composer.
    ((typed: string, compose: () => Promise<string>) =>
      handOver(typed, async ({ id: msg_id, files }) => {
        const input = await compose();
        return settle()
          .then(() => interrupt({ input, files, msg_id }))
          .then(
            () => true,
            () => false,
          );
      }));

  function onEdit(item: QueuedCommand): void {
    queue.remove(item.id);
    restoreToDraft(id, item);
    setSelectedSkills(id, item.skillNames ?? []);
    eventBus.emit('sendbox.focus', id);
  }

  function onSendNow(item: QueuedCommand): void {
    if (takesMidturn) {
      queue.sendAtOnce(item.id);
    } else {
      queue.prioritize(item.id);
      void stop();
    }
    // The list then follows, and so shows the message also when it leaves a little later.
    eventBus.emit('chat.message.sent', id);
  }

  return {
    queue,
    isWorking,
    isBlocked,
    composerActions: { onSend, onAddToDraft, onStop, onInterruptSend },
    queueActions: { onEdit, onSendNow },
  };
}
