import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { Conversation, CreateConversationRequest } from '../../../../common/records/conversation.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { conversationPath, globalNavigate, HOME_PATH, isOpen } from '../../../base/navigation/navigation.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { assertCreditAdmission, findBilledModel } from '../../../features/composer/credit-admission.ts';
import {
  getSendBoxDraft,
  removeSentText,
  type SendBoxDraft,
  updateSendBoxDraft,
} from '../../../features/composer/drafts.ts';
import { sendNamed } from '../../../features/composer/outgoing.ts';
import { mergeSendFileRefs } from '../../../features/composer/send-files.ts';
import { touchWorkspaceUpdateTime } from '../../../features/history/workspace-times.ts';
import { ASSISTANTS_KEY, assistantDetailKey } from '../../../state/assistants/assistant-list.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { firstRefusals } from '../../../state/conversations/first-message.ts';
import { postMessage } from '../../../state/conversations/turn-requests.ts';
import { formatConversationCreateError, getAgentErrorMessage } from '../../../state/failures/word.ts';
import { requireListedSkills } from '../../../state/skills/selected-skills-prompt.ts';
import {
  beginChat,
  changeChat,
  type NewChat,
  newChats,
  refuseChat,
  renewChat,
  type SentMessage,
} from '../new-chats.ts';
import { buildCreateRequest, type NewConversation } from './create-request.ts';
import { joinMediaServer } from './media-server.ts';

const createOnce = makeOnce({ create: ipcBridge.conversation.create.invoke, find: getConversationOrNull });

/** Whether the person still waits for this chat to open. Whoever has gone on may be typing elsewhere. */
export const isAwaited = ({ id }: NewChat) => isOpen(HOME_PATH) && newChats.get().shown.id === id;

/**
 * Notes what leaves the home page with Enter. Whatever is typed from now on is for the chat's next message. Nothing for
 * a second Enter, which may come before the first one is drawn.
 */
export function takeMessage(assistantId: string | undefined, isWaiting: boolean): SentMessage | undefined {
  const { id, sent, isBegun } = newChats.get().shown;
  if (sent) {
    // What is typed after the next message must not run into it.
    updateSendBoxDraft(id, ({ content }) => ({
      content: removeSentText(content, sent.draft.content).trim() ? `${content.trimEnd()}\n` : content,
    }));
    return undefined;
  }
  if (isBegun) {
    // The way there was dropped, as by a session that had ended.
    globalNavigate(conversationPath(id));
    return undefined;
  }
  const message = { draft: getSendBoxDraft(id), isWaiting };
  changeChat(id, ({ askedId }) => ({ sent: message, askedId: assistantId ?? askedId }));
  return message;
}

/** Who changes the sent words takes them back, and presses Enter again. */
export const isTakenBack = (id: string, { draft }: SentMessage) =>
  !getSendBoxDraft(id).content.startsWith(draft.content);

/**
 * The one way of every first message, whatever page is shown by now: makes the chat's conversation, sends, and opens it
 * for who still waits there. Until the conversation exists, the chat is as before Enter.
 */
export async function sendChat(chat: NewChat, message: SentMessage, choices: NewConversation): Promise<void> {
  const { id, dir } = chat;
  const { draft } = message;
  const conversation = await createConversation(chat, draft, choices);
  if (conversation === 'taken') return sendChat(renewChat(chat), message, choices);
  if (!conversation) return refuseChat(id);
  beginChat(id);
  // The backend has noted what was used. Nothing waits for these, and the cache keeps their failures.
  void mutate(assistantDetailKey(choices.assistantId, choices.locale));
  void mutate(ASSISTANTS_KEY);
  if (dir) touchWorkspaceUpdateTime(dir);
  // Files alone are no message, and an assistant may have been given an agent that needs a model meanwhile. All waits in
  // the conversation's composer, where it is already.
  const isMessage = draft.content.trim() !== '' && (conversation.type !== 'kestrix' || conversation.model);
  if (isMessage && !isTakenBack(id, message)) await sendFirstMessage(chat, draft, choices);
  changeChat(id, () => ({ sent: undefined }));
  if (isAwaited(chat)) globalNavigate(conversationPath(id));
}

async function createConversation(
  chat: NewChat,
  draft: SendBoxDraft,
  choices: NewConversation,
): Promise<Conversation | 'taken' | undefined> {
  if (choices.models.kind === 'provider' && !choices.models.current) {
    toast.warning(i18n.t('conversation.noModelConfigured'), { key: 'no-model' });
    return undefined;
  }
  try {
    await requireListedSkills(choices.skillNames);
    return await createUnder(chat.id, buildCreateRequest(await joinMediaServer(choices), draft, chat.dir));
  } catch (error) {
    console.error('Failed to send message:', error);
    // The page itself says so when the assistant is gone.
    const assistants = await mutate<Assistant[]>(ASSISTANTS_KEY).catch(() => undefined);
    if (!assistants || assistants.some(({ id }) => id === choices.assistantId)) {
      toast.error(formatConversationCreateError(error, i18n.t));
    }
    return undefined;
  }
}

/**
 * The id is taken when a former try has made a conversation with other choices, though nobody could tell then. That one
 * may have more permissions.
 */
export async function createUnder(id: string, request: CreateConversationRequest): Promise<Conversation | 'taken'> {
  changeChat(id, () => ({ isTried: true }));
  try {
    return await createOnce(request, id);
  } catch (error) {
    if (isBackendHttpError(error) && error.status === 409 && (await getConversationOrNull(id))) return 'taken';
    throw error;
  }
}

/** As with each message of the chat's composer, its words come back there when the backend does not take them. */
async function sendFirstMessage(chat: NewChat, draft: SendBoxDraft, choices: NewConversation): Promise<void> {
  const { id } = chat;
  const { models, backend, locale } = choices;
  const billedModel =
    models.kind === 'agent'
      ? findBilledModel(backend, models.selectedId)
      : findBilledModel(backend, models.current?.use_model, models.current?.id);
  const files = mergeSendFileRefs(draft.uploadFile, draft.atPath);
  await sendNamed(id, draft, async (msg_id) => {
    try {
      await assertCreditAdmission(billedModel, locale);
      await postMessage({ conversation_id: id, input: draft.content, files, msg_id });
      return true;
    } catch (error) {
      if (isAwaited(chat)) firstRefusals.set(id, error);
      else toast.error(getAgentErrorMessage(error, i18n.t));
      return false;
    }
  });
}
