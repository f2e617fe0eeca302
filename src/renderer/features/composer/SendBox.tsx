import { clsx } from 'clsx';
import { Plus } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { isPrimaryModifierPressed } from '../../base/keyboard/shortcuts.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { isSendKey } from '../../base/viewport/send-key.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { SkillPicker } from '../../state/skills/SkillPicker.tsx';
import { UploadProgressList } from '../../state/uploads/UploadProgressList.tsx';
import { useFileIntake } from '../../state/uploads/use-file-intake.ts';
import { KeptDictations } from '../speech/KeptDictations.tsx';
import { SpeechInput } from '../speech/SpeechInput.tsx';
import { ComposerPanel, ComposerTextArea } from './ComposerPanel.tsx';
import { appendDraftText, useSendBoxDraft } from './drafts.ts';
import { ExportMenu } from './export/ExportMenu.tsx';
import { useConversationExport } from './export/use-conversation-export.tsx';
import { useMentions } from './mentions/use-mentions.tsx';
import { receiveSendBoxPrefills } from './prefill.ts';
import styles from './SendBox.module.css';
import { SlashCommandMenu } from './SlashCommandMenu.tsx';
import { useConversationSelectedSkills } from './selected-skills.ts';
import { ActionButtons } from './send-box/ActionButtons.tsx';
import { QuoteCard } from './send-box/QuoteCard.tsx';
import { SnippetChips } from './send-box/SnippetChips.tsx';
import { useCommands } from './send-box/use-commands.ts';
import { usePromptHistory } from './send-box/use-prompt-history.ts';
import { useSingleLine } from './send-box/use-single-line.ts';
import { useSubmit } from './send-box/use-submit.ts';
import type { SendBoxProps } from './send-box-props.ts';
import { useComposerFocus } from './use-composer-focus.ts';
import { useSlashCommandMenu } from './use-slash-command-menu.ts';

const SideQuestionPanel = lazyView(() => import('./side-question/SideQuestionPanel.tsx'), 'SideQuestionPanel');

/** The composer of a conversation. It stands inside the conversation's `MessageStoreProvider`. */
export function SendBox(props: SendBoxProps) {
  // Quote, recall, export and side question belong to one conversation.
  return <Composer key={props.conversationId} {...props} />;
}

function Composer(props: SendBoxProps) {
  const { conversationId, value, onChange, disabled = false, onMobilePlusClick } = props;
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const isCompact = isMobile && onMobilePlusClick !== undefined;
  const textRef = useRef<HTMLTextAreaElement>(null);
  const panelRef = useRef<HTMLDivElement>(null);
  const { textProps, focusAtEnd } = useComposerFocus(props, textRef, isMobile);
  const isSingleLine = useSingleLine(value, textRef, isCompact);
  const { selectedSkills, setSelectedSkills } = useConversationSelectedSkills(conversationId);
  const intakeProps = useFileIntake(conversationId, props.onFilesAdded);
  const submission = useSubmit(props);
  const { sideQuestion, quote } = submission;
  const history = usePromptHistory(props);
  const exportFlow = useConversationExport(conversationId, focusAtEnd);
  const { commands, ...commandActions } = useCommands(props, textRef, exportFlow.open);
  // A recalled command must not open the menu, which would take the arrow keys.
  const slashMenu = useSlashCommandMenu({
    input: value,
    commands: history.isRecalling ? [] : commands,
    ...commandActions,
  });
  const hasOtherMenu = Boolean(exportFlow.state) || slashMenu.isOpen || history.isRecalling;
  const mentions = useMentions(props, textRef, hasOtherMenu, submission.submit);

  const prefill = useEffectEvent((prompt: string) => {
    onChange((text) => appendDraftText(text, prompt));
    focusAtEnd();
  });
  useEffect(() => receiveSendBoxPrefills(conversationId, (prompt) => prefill(prompt)), [conversationId]);

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): void {
    if (event.key === 'Enter' && !event.shiftKey && isPrimaryModifierPressed(event) && !event.altKey) {
      event.preventDefault();
      if (!event.repeat) submission.addToDraft();
      return;
    }
    if (mentions.onKeyDown(event)) return;
    if (exportFlow.handleKeyDown(event) || slashMenu.onKeyDown(event) || history.onKeyDown(event)) return;
    if (!isSendKey(event)) return;
    event.preventDefault();
    submission.submit();
  }

  const hint = t(mentions.hintKey);
  const { placeholder = hint } = props;
  const { leavingText } = useSendBoxDraft(conversationId);
  const showsHint = placeholder !== hint && !isCompact && !disabled;
  const shownPlaceholder = leavingText || (showsHint ? `${placeholder}  ${hint}` : placeholder);

  return (
    <ComposerPanel
      onFocusCapture={props.onFocused}
      ref={panelRef}
      className={props.className}
      data-testid={props['data-testid']}
      {...intakeProps}
    >
      {(exportFlow.state || slashMenu.isOpen) && (
        <div className={styles.menu}>
          {exportFlow.state ? (
            <ExportMenu flow={exportFlow} state={exportFlow.state} />
          ) : (
            <SlashCommandMenu {...slashMenu.menuProps} />
          )}
        </div>
      )}
      {mentions.menu && <div className={styles.menu}>{mentions.menu}</div>}
      <div className={styles.above}>
        {props.prefix}
        {quote !== undefined && <QuoteCard content={quote} onRemove={submission.removeQuote} />}
        <SnippetChips snippets={submission.snippets} />
        <UploadProgressList source="sendbox" conversationId={conversationId} />
        <KeptDictations chatId={conversationId} onChange={onChange} isHeld={submission.isSubmitting} />
      </div>
      <div className={clsx(styles.body, isSingleLine && styles.singleLine)}>
        {mentions.highlight}
        <ComposerTextArea
          {...textProps}
          {...slashMenu.inputProps}
          {...mentions.inputProps}
          className={clsx(styles.text, !isCompact && styles.covered)}
          value={value}
          disabled={disabled}
          aria-label={placeholder}
          // The drawn copy covers it. A screen reader reads it after the label, which it must not repeat.
          placeholder={showsHint ? hint : shownPlaceholder}
          onKeyDown={onKeyDown}
          onChange={(event) => {
            exportFlow.close();
            onChange(event.target.value);
          }}
        />
        {!value && !isCompact && (
          <span className={styles.placeholder} aria-hidden>
            {shownPlaceholder}
          </span>
        )}
        <div className={styles.tools}>
          {isCompact ? (
            <IconButton icon={Plus} label={t('common.more')} className={styles.more} onClick={onMobilePlusClick} />
          ) : (
            <>
              {props.tools}
              <SkillPicker value={selectedSkills} onChange={setSelectedSkills} loadedSkills={props.loadedSkills} />
            </>
          )}
          {/* The last one: an agent may tell its modes late, and nothing jumps then. */}
          {props.permissionTools}
        </div>
        <div className={styles.actions}>
          {!isCompact && props.rightTools}
          {props.sendButtonPrefix}
          {!disabled && <SpeechInput chatId={conversationId} onChange={onChange} isHeld={submission.isSubmitting} />}
          <ActionButtons props={props} submission={submission} />
        </div>
      </div>
      {sideQuestion.current && (
        <LazyBoundary onClose={sideQuestion.dismiss}>
          <SideQuestionPanel
            {...sideQuestion.current}
            anchorRef={panelRef}
            parentTaskRunning={props.loading ?? false}
            onDismiss={sideQuestion.dismiss}
          />
        </LazyBoundary>
      )}
    </ComposerPanel>
  );
}
