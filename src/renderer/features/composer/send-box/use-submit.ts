import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { classifyConversationBusyError } from '../../../state/failures/read.ts';
import { removeDomSnippet } from '../../../state/preview-tabs/operations.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';
import { wrapPromptWithSelectedSkills } from '../../../state/skills/selected-skills-prompt.ts';
import { useIsUploading } from '../../../state/uploads/upload-tracker.ts';
import { getSendBoxDraft, useSendBoxDraft } from '../drafts.ts';
import { getSelectedSkills } from '../selected-skills.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { useSideQuestion } from '../side-question/use-side-question.ts';
import { parseSideQuestion } from '../side-question.ts';
import { buildMessage, removeSentText } from './message-text.ts';

const NO_SNIPPETS: never[] = [];

export type Submission = ReturnType<typeof useSubmit>;

/** The ways in which the text leaves the composer. It goes only once somebody else has it. */
export function useSubmit(props: SendBoxProps) {
  const { conversationId, value, onChange, onSend, onAddToDraft } = props;
  const { t } = useTranslation();
  const [isSubmitting, setSubmitting] = useState(false);
  const { quote, setQuote } = useSendBoxDraft(conversationId);
  const isUploading = useIsUploading('sendbox', conversationId);
  const sideQuestion = useSideQuestion(conversationId);
  const snippets = useStore(previewStore, (state) => (props.active === false ? NO_SNIPPETS : state.domSnippets));
  const isReady = !props.disabled && !isSubmitting && !isUploading && (value.trim() !== '' || snippets.length > 0);

  useEventBusListener(
    'sendbox.reply',
    ({ content }, id) => isForConversation(id, props.conversationId) && setQuote(content),
  );
  useEventBusListener('sendbox.reply.clear', () => setQuote(undefined));

  async function handOver(deliver: () => Promise<boolean>): Promise<void> {
    setSubmitting(true);
    try {
      if (await deliver()) onChange((current) => removeSentText(current, value));
    } catch (error) {
      if (classifyConversationBusyError(error)) toast.warning(t('messages.conversationInProgress'));
      else toast.error(getErrorMessage(error));
    } finally {
      setSubmitting(false);
    }
  }

  async function send(deliver = onSend): Promise<boolean> {
    const message = await wrapPromptWithSelectedSkills(
      buildMessage(value, quote, snippets),
      getSelectedSkills(conversationId),
      conversationId,
    );
    const isSent = await deliver(message);
    if (isSent && getSendBoxDraft(conversationId).quote === quote) setQuote(undefined);
    if (isSent) for (const { id } of snippets) removeDomSnippet(id);
    return isSent;
  }

  function askOnTheSide(question: string): void {
    if (!question) toast.warning(t('conversation.sideQuestion.emptyQuestion'));
    else if (sideQuestion.isLoading) toast.warning(t('conversation.sideQuestion.alreadyRunning'));
    else if (props.hasPendingAttachments || snippets.length > 0)
      toast.warning(t('conversation.sideQuestion.attachmentsNotAllowed'));
    else {
      onChange('');
      void sideQuestion.ask(question);
    }
  }

  const question = props.enableBtw ? parseSideQuestion(value) : undefined;

  function submit(): void {
    if (isUploading) toast.info(t('common.fileAttach.uploading'));
    if (!isReady) return;
    if (question !== undefined) askOnTheSide(question);
    else if (props.loading && !props.allowSendWhileLoading) toast.warning(t('messages.conversationInProgress'));
    else void handOver(send);
  }

  function addToDraft(): void {
    if (!isReady || !onAddToDraft || !value.trim()) return;
    void handOver(() => onAddToDraft({ input: value, skillNames: getSelectedSkills(conversationId) }));
  }

  return {
    isReady,
    isSubmitting,
    isSideQuestion: question !== undefined,
    submit,
    interrupt: () => void handOver(() => send(props.onInterruptSend)),
    addToDraft,
    sideQuestion,
    quote,
    snippets,
    removeQuote: () => setQuote(undefined),
  };
}
