import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { whenComposed } from '../../../base/keyboard/composition.ts';
import { toast } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { removeDomSnippet } from '../../../state/preview-tabs/operations.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';
import { wrapPromptWithSelectedSkills } from '../../../state/skills/selected-skills-prompt.ts';
import { useIsUploading } from '../../../state/uploads/upload-tracker.ts';
import { removeSentText, useSendBoxDraft } from '../drafts.ts';
import { getSelectedSkills } from '../selected-skills.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { useSideQuestion } from '../side-question/use-side-question.ts';
import { parseSideQuestion } from '../side-question.ts';
import { buildMessage } from './message-text.ts';

const NO_SNIPPETS: never[] = [];

export type Submission = ReturnType<typeof useSubmit>;

/** The ways in which the text leaves the composer. */
export function useSubmit(props: SendBoxProps) {
  const { conversationId, value, onChange, onSend, onAddToDraft } = props;
  const { t } = useTranslation();
  const [isSubmitting, setSubmitting] = useState(false);
  /** What stood in the composer when Enter came while the message before it was still on its way, and where it goes. */
  const [next, setNext] = useState<{ text: string; isDraft: boolean }>();
  const { quote, setQuote } = useSendBoxDraft(conversationId);
  const isUploading = useIsUploading('sendbox', conversationId);
  const sideQuestion = useSideQuestion(conversationId, (question) =>
    onChange((current) => current || `/btw ${question}`),
  );
  const snippets = useStore(previewStore, (state) => (props.active === false ? NO_SNIPPETS : state.domSnippets));
  const isOpen = !props.disabled && !isUploading;
  const isReady = isOpen && !isSubmitting && (value.trim() !== '' || snippets.length > 0);

  useEventBusListener(
    'sendbox.reply',
    ({ content }, id) => isForConversation(id, props.conversationId) && setQuote(content),
  );
  useEventBusListener('sendbox.reply.clear', () => setQuote(undefined));

  async function handOver(deliver: () => Promise<boolean>): Promise<void> {
    setSubmitting(true);
    let isTaken = false;
    try {
      isTaken = await deliver();
    } catch (error) {
      toast.error(getErrorMessage(error));
    } finally {
      // What came back stands before it.
      if (!isTaken) setNext(undefined);
      setSubmitting(false);
    }
  }

  async function send(text: string, deliver = onSend): Promise<boolean> {
    const message = buildMessage(text, quote, snippets);
    const skillNames = getSelectedSkills(conversationId);
    const isSent = await deliver(text, () => wrapPromptWithSelectedSkills(message, skillNames, conversationId));
    if (isSent) for (const { id } of snippets) removeDomSnippet(id);
    return isSent;
  }

  function askOnTheSide(text: string, question: string): void {
    if (!question) toast.warning(t('conversation.sideQuestion.emptyQuestion'));
    else if (sideQuestion.isLoading) toast.warning(t('conversation.sideQuestion.alreadyRunning'));
    else if (props.hasPendingAttachments || snippets.length > 0)
      toast.warning(t('conversation.sideQuestion.attachmentsNotAllowed'));
    else {
      onChange((current) => removeSentText(current, text));
      void sideQuestion.ask(question);
    }
  }

  const findQuestion = (text: string) => (props.enableBtw ? parseSideQuestion(text) : undefined);

  function waitForFormer(isDraft: boolean): void {
    const text = value.trimEnd();
    setNext({ text, isDraft });
    // What is typed from now on must not run into it.
    if (text) onChange(`${text}\n`);
  }

  function submit(): void {
    if (isUploading) toast.info(t('common.fileAttach.uploading'));
    if (isOpen && isSubmitting) waitForFormer(false);
    if (isReady) submitText(value);
  }

  function submitText(text: string): void {
    const question = findQuestion(text);
    if (question !== undefined) askOnTheSide(text, question);
    else if (props.loading && !props.allowSendWhileLoading) toast.warning(t('messages.conversationInProgress'));
    else void handOver(() => send(text));
  }

  function addToDraft(): void {
    if (isOpen && isSubmitting) waitForFormer(true);
    if (isReady && value.trim()) saveAsDraft(value);
  }

  function saveAsDraft(text: string): void {
    if (!onAddToDraft) return;
    void handOver(() => onAddToDraft({ input: text, skillNames: getSelectedSkills(conversationId) }));
  }

  const handOverNext = useEffectEvent(({ text, isDraft }: NonNullable<typeof next>) => {
    setNext(undefined);
    // Who has changed it since has changed their mind.
    if (!isReady || !text.trim() || !value.startsWith(text)) return;
    if (isDraft) saveAsDraft(text);
    else submitText(text);
  });
  useEffect(() => {
    if (!isSubmitting && next) void whenComposed().then(() => handOverNext(next));
  }, [isSubmitting, next]);

  return {
    isReady,
    isSubmitting,
    isSideQuestion: findQuestion(value) !== undefined,
    submit,
    interrupt: () => void handOver(() => send(value, props.onInterruptSend)),
    addToDraft,
    sideQuestion,
    quote,
    snippets,
    removeQuote: () => setQuote(undefined),
  };
}
