import { mutate } from 'swr';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import {
  conversationPath,
  globalNavigate,
  HOME_PATH,
  isOpen,
  rememberVisit,
} from '../../../base/navigation/navigation.ts';
import { createStore } from '../../../base/react/store.ts';
import { ensureConversationRuntime } from '../../../features/agent-options/ensure-runtime.ts';
import { assertCreditAdmission, findBilledModel } from '../../../features/composer/credit-admission.ts';
import { restoreToDraft } from '../../../features/composer/drafts.ts';
import { touchWorkspaceUpdateTime } from '../../../features/history/workspace-times.ts';
import { ASSISTANTS_KEY, assistantDetailKey } from '../../../state/assistants/assistant-list.ts';
import { nameFirstMessage } from '../../../state/conversations/first-message.ts';
import { postMessage } from '../../../state/conversations/turn-requests.ts';
import { formatConversationCreateError, getAgentErrorMessage } from '../../../state/failures/word.ts';
import { requireListedSkills } from '../../../state/skills/selected-skills-prompt.ts';
import { continuesDraft, draftStore, EMPTY_DRAFT, type GuidDraft } from '../composer/draft.ts';
import { withdrawOffer } from '../composer/set-aside.tsx';
import { createConversationOnce } from './create-once.ts';
import { buildCreateRequest, type NewConversation } from './create-request.ts';
import { joinMediaServer } from './media-server.ts';

/** The message whose conversation is being made. */
export const leavingDraftStore = createStore<GuidDraft | undefined>(undefined);

/**
 * Makes a conversation of the draft and opens it, unless the person has gone on meanwhile and may be typing elsewhere. The
 * page keeps its text until that conversation exists.
 */
export async function startConversation(choices: NewConversation, draft: GuidDraft): Promise<void> {
  while (leavingDraftStore.get()) await untilChanged(leavingDraftStore);
  if (choices.models.kind === 'provider' && !choices.models.current) {
    toast.warning(i18n.t('conversation.noModelConfigured'), { key: 'no-model' });
    return;
  }
  leavingDraftStore.set(draft);
  const isStillHere = rememberVisit();
  const conversation = await createConversation(choices, draft);
  leavingDraftStore.set(undefined);
  if (!conversation) return;
  const { id, type, model } = conversation;

  const { input, files } = draftStore.get();
  const hasOtherDraft = !continuesDraft(draftStore.get(), draft);
  const isAwaited = isStillHere() && isOpen(HOME_PATH) && !hasOtherDraft;
  // While the conversation's page opens. That page asks again, and tells what fails.
  if (isAwaited) ensureConversationRuntime(id).catch(() => {});
  // Files alone are no message, and an assistant may have been given an agent that needs a model meanwhile.
  if (!draft.input.trim() || (type === 'kestrix' && !model)) restoreToDraft(id, draft);
  else void sendFirstMessage(id, draft, choices);
  // A new chat that was begun meanwhile has set these words aside.
  if (hasOtherDraft) withdrawOffer(draft);
  // What was only added meanwhile begins the next message.
  if (!hasOtherDraft) {
    const added = files.filter((file) => !draft.files.includes(file));
    restoreToDraft(id, { input: input.slice(draft.input.length).trimStart(), files: added });
    draftStore.set(EMPTY_DRAFT);
  }
  if (draft.dir) touchWorkspaceUpdateTime(draft.dir);
  // The backend has noted what was used. Nothing waits for these, and the cache keeps their failures.
  void mutate(assistantDetailKey(choices.assistantId, choices.locale));
  void mutate(ASSISTANTS_KEY);
  if (isAwaited) globalNavigate(conversationPath(id));
}

function untilChanged({ subscribe }: typeof leavingDraftStore): Promise<void> {
  return new Promise((resolve) => {
    const stop = subscribe(() => {
      stop();
      resolve();
    });
  });
}

async function createConversation(choices: NewConversation, draft: GuidDraft): Promise<Conversation | undefined> {
  try {
    await requireListedSkills(choices.skillNames);
    const request = buildCreateRequest(await joinMediaServer(choices), draft);
    return await createConversationOnce(request);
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

async function sendFirstMessage(
  id: string,
  { input, files }: GuidDraft,
  { models, backend, locale }: NewConversation,
): Promise<void> {
  try {
    const billedModel =
      models.kind === 'agent'
        ? findBilledModel(backend, models.selectedId)
        : findBilledModel(backend, models.current?.use_model, models.current?.id);
    await assertCreditAdmission(billedModel, locale);
    await postMessage({ conversation_id: id, input, files, msg_id: nameFirstMessage(id) });
  } catch (error) {
    restoreToDraft(id, { id: nameFirstMessage(id), input, files });
    toast.error(getAgentErrorMessage(error, i18n.t));
  }
}
