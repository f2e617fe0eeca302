import { clsx } from 'clsx';
import { type KeyboardEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../../../base/kit/index.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import styles from './ChatTitleEditor.module.css';
import { useTitleRename } from './use-title-rename.ts';

const MAX_TITLE_LENGTH = 120;

interface ChatTitleEditorProps {
  conversationId: string;
  title: string;
  onRename?(title: string): Promise<boolean>;
}

export function ChatTitleEditor({ conversationId, title, onRename }: ChatTitleEditorProps) {
  const { t } = useTranslation();
  const { draft, setDraft, isSaving, submit } = useTitleRename(conversationId, title, onRename);
  /** A key ended the editing: the input's last blur must not submit, and the title gets the focus back. */
  const isEndedByKey = useRef(false);
  const opener = useRef<Element>(null);

  function onKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    isEndedByKey.current = key === 'Enter' || key === 'Escape';
    if (!isEndedByKey.current) return;
    nativeEvent.preventDefault();
    if (key === 'Enter') void submitByKey();
    else setDraft(undefined);
  }

  async function submitByKey(): Promise<void> {
    if (!(await submit())) isEndedByKey.current = false;
  }

  function takeFocusBack(button: HTMLButtonElement | null): void {
    if (!button || !isEndedByKey.current) return;
    isEndedByKey.current = false;
    // The person may be writing elsewhere by now.
    if (document.activeElement !== document.body) return;
    // After a click, the text that was left. The title itself is a new one.
    if (opener.current instanceof HTMLElement && opener.current.isConnected) opener.current.focus();
    else button.focus();
  }

  if (draft === undefined) {
    return (
      <h1 className={styles.heading}>
        <button
          ref={takeFocusBack}
          type="button"
          className={clsx(styles.title, !title.trim() && styles.untitled)}
          onClick={() => {
            opener.current = document.activeElement;
            setDraft(title);
          }}
        >
          <EllipsisText dir="auto">{title.trim() || t('conversation.historySearch.untitled')}</EllipsisText>
        </button>
      </h1>
    );
  }
  return (
    <Input
      autoFocus
      dir="auto"
      value={draft}
      maxLength={MAX_TITLE_LENGTH}
      // Not `disabled`, which would lose the focus that a second try needs.
      readOnly={isSaving}
      placeholder={t('conversation.history.renamePlaceholder')}
      aria-label={t('conversation.history.renamePlaceholder')}
      onChange={({ target }) => setDraft(target.value)}
      onFocus={({ target }) => target.select()}
      onBlur={() => !isEndedByKey.current && void submit()}
      onKeyDown={onKeyDown}
    />
  );
}
