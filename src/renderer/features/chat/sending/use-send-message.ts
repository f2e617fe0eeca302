import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { generateId } from '../../../base/values/id.ts';
import { firstRefusals } from '../../../state/conversations/first-message.ts';
import { postMessage } from '../../../state/conversations/turn-requests.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { classifyConversationBusyError } from '../../../state/failures/read.ts';
import { describeSendFailure } from '../../../state/failures/word.ts';
import { useAddOrUpdateMessage } from '../../../state/messages/use-messages.ts';
import { settleChoices } from '../../agent-options/choices-under-way.ts';
import { useTeamConfig } from '../../agent-options/team-config.ts';
import type { CommandDraft } from '../../command-queue/queue-state.ts';
import { checkAndUpdateTitle } from '../../composer/auto-title.ts';
import { assertCreditAdmission } from '../../composer/credit-admission.ts';
import type { OpenChat } from '../surface/open-chat.ts';

export interface SendConditions {
  /** False while the conversation needs a model and has none. */
  hasModel: boolean;
  /** The chosen model, when its provider is gone or switched off. */
  lostModel?: string;
  /** The model, when its calls are paid from the account's credits. */
  billedModel: string | undefined;
}

/** Who sends it again after a lost answer keeps its `id`. */
type NamedMessage = CommandDraft & { id: string };

/** The one way of every message of an open chat to the backend, typed or queued. */
export function useSendMessage(chat: OpenChat, { hasModel, lostModel, billedModel }: SendConditions) {
  const { id, type } = chat;
  const { t, i18n } = useTranslation();
  const addOrUpdateMessage = useAddOrUpdateMessage();
  const leaderId = useTeamConfig()?.leaderConversationId ?? id;

  /** The permission mode that is chosen for a team's leader holds for all its members. */
  const settle = () => Promise.all([id, leaderId].map(settleChoices));

  async function deliver({ id: msg_id, input, files, sessions, skillRules = '' }: NamedMessage): Promise<void> {
    if (!hasModel) throw new Error(t('conversation.chat.noModelSelected'));
    if (lostModel) throw new Error(t('conversation.welcome.modelGone', { model: lostModel }));
    await assertCreditAdmission(billedModel, i18n.language);
    if (chat.team) {
      await chat.team.send({ input: input + skillRules, files, msg_id });
    } else {
      void checkAndUpdateTitle(id, input);
      const mentions = sessions?.map((session) => ({ id: session.id }));
      await postMessage({ conversation_id: id, input: input + skillRules, files, sessions: mentions, msg_id });
    }
    if (files.length > 0) eventBus.emit(`${type}.workspace.refresh`);
  }

  function report(error: unknown): void {
    const notice = describeSendFailure(error, chat, t);
    if (notice.kind === 'toast') {
      toast.error(notice.text, { duration: notice.duration });
      return;
    }
    const envelope = { id: generateId(), msg_id: generateId(), conversation_id: id, created_at: Date.now() };
    addOrUpdateMessage({ ...envelope, type: 'tips', position: 'center', content: notice.tip }, true);
  }

  /** For the queue, which takes a busy agent silently and needs the error to decide what becomes of its item. */
  async function execute(message: NamedMessage): Promise<void> {
    await settle();
    try {
      await deliver(message);
    } catch (error) {
      if (!classifyConversationBusyError(error)) report(error);
      throw error;
    }
  }

  /** Whether the backend took the message. When not, the person has been told why. */
  async function send(message: NamedMessage): Promise<boolean> {
    try {
      await execute(message);
      eventBus.emit('chat.message.sent', id);
      return true;
    } catch (error) {
      if (classifyConversationBusyError(error)) toast.warning(t('messages.conversationInProgress'));
      return false;
    }
  }

  const reportRefusal = useEffectEvent(() => {
    if (firstRefusals.has(id)) report(firstRefusals.get(id));
    firstRefusals.delete(id);
  });
  useEffect(() => reportRefusal(), []);

  return { send, execute, settle };
}
