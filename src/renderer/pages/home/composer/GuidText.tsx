import { clsx } from 'clsx';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { isSendKey } from '../../../base/viewport/send-key.ts';
import { ComposerTextArea } from '../../../features/composer/ComposerPanel.tsx';
import { useSendBoxDraft } from '../../../features/composer/drafts.ts';
import { editText } from '../../../features/composer/edit-text.ts';
import { SlashCommandMenu } from '../../../features/composer/SlashCommandMenu.tsx';
import {
  makeBuiltinCommand,
  mergeSlashCommands,
  parseRuntimeSlashCommands,
} from '../../../features/composer/slash-commands.ts';
import { useComposerFocus } from '../../../features/composer/use-composer-focus.ts';
import { useSlashCommandMenu } from '../../../features/composer/use-slash-command-menu.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import { isOnOwnEngine } from '../send/create-request.ts';
import { prepareEngine } from '../send/prepare-engine.ts';
import styles from './GuidInputCard.module.css';
import { useTypewriterPlaceholder } from './use-typewriter-placeholder.ts';

interface GuidTextProps {
  chatId: string;
  choices: GuidChoices;
  onBuiltinCommand(name: string): void;
  onSend(): void;
}

/** The text and its commands. It is all that a key press draws anew. */
export function GuidText({ chatId, choices, onBuiltinCommand, onSend }: GuidTextProps) {
  const textArea = useRef<HTMLTextAreaElement>(null);
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const { content: input, setContent: setInput, leavingText } = useSendBoxDraft(chatId);
  const { textProps } = useComposerFocus({ conversationId: chatId, onChange: setInput }, textArea, isMobile);
  const placeholder = t('conversation.welcome.placeholder');
  const typed = useTypewriterPlaceholder(placeholder);
  const isBeingTyped = typed !== '' && typed !== placeholder && !leavingText;

  const slashMenu = useSlashCommandMenu({
    input,
    commands: mergeSlashCommands({
      builtinCommands: [makeBuiltinCommand('open', t('conversation.workspace.addFile'))],
      agentCommands: parseRuntimeSlashCommands(choices.agent),
      selectedSkills: choices.skillNames,
      descriptionByName: new Map(choices.skills.map(({ name, description }) => [name, description])),
      skillFallbackDescription: t('conversation.skills.slashHint'),
    }),
    onExecuteBuiltin(name) {
      setInput('');
      onBuiltinCommand(name);
    },
    onSelectTemplate(name) {
      const text = `/${name} `;
      if (textArea.current) editText(textArea.current, { text, caret: text.length }, setInput);
    },
  });

  const isEngineNext = input !== '' && isOnOwnEngine(choices);
  useEffect(() => {
    if (isEngineNext) prepareEngine();
  }, [isEngineNext, input]);

  function handleKey(event: KeyboardEvent): void {
    if (slashMenu.onKeyDown(event) || !isSendKey(event)) return;
    event.preventDefault();
    onSend();
  }

  return (
    <>
      <div className={styles.text}>
        <ComposerTextArea
          {...textProps}
          {...slashMenu.inputProps}
          className={clsx(styles.input, isBeingTyped && styles.covered)}
          minRows={2}
          maxRows={isMobile ? 8 : 12}
          spellCheck={false}
          aria-label={placeholder}
          placeholder={leavingText || placeholder}
          data-testid="guid-input"
          value={input}
          onChange={(event) => setInput(event.target.value)}
          onKeyDown={handleKey}
        />
        {isBeingTyped && !input && (
          <span className={styles.typed} aria-hidden>
            {typed}
          </span>
        )}
      </div>
      {slashMenu.isOpen && (
        <div className={styles.commands}>
          <SlashCommandMenu {...slashMenu.menuProps} />
        </div>
      )}
    </>
  );
}
