/*
 * Draws a form over a page that has raised a dialog and passes the user's choice to onAnswer. The
 * only state is the text of a prompt. Nothing here closes the form, so it stays until the parent
 * stops rendering it.
 */
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageDialog } from '../../../../common/embedded-view.ts';
import { Button, Input } from '../../../base/kit/index.ts';
import styles from './view.module.css';

interface PageQuestionProps {
  dialog: PageDialog;
  /** The site that asks. */
  host: string;
  takesFocus: boolean;
  /**
   * Refusing, by button or Escape, gives no text; accepting gives the current text for each kind
   * of dialog.
   */
  onAnswer(accepts: boolean, text?: string): void;
}

/** A page's alert, confirm or prompt. It covers that page only, so that it cannot pass for the application's own. */
export function PageQuestion({
  dialog: { kind, message, defaultText },
  host,
  takesFocus,
  onAnswer,
}: PageQuestionProps) {
  const { t } = useTranslation();
  // The default is read at mount only, so another dialog starts with its own text only in a new
  // instance.
  const [text, setText] = useState(defaultText);
  const messageId = useId();
  return (
    <div className={styles.veil}>
      <form
        role="alertdialog"
        aria-labelledby={messageId}
        className={styles.question}
        onKeyDown={({ key }) => key === 'Escape' && onAnswer(false)}
        onSubmit={(event) => {
          event.preventDefault();
          // Enter in a prompt's field ends up here too, since the confirm button submits the form.
          onAnswer(true, text);
        }}
      >
        {host && <bdi className={styles.asker}>{host}</bdi>}
        <p id={messageId} dir="auto">
          {kind === 'beforeunload' ? t('preview.unsavedChangesMessage') : message}
        </p>
        {kind === 'prompt' && (
          <Input
            autoFocus={takesFocus}
            aria-labelledby={messageId}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        )}
        <footer>
          {kind !== 'alert' && <Button onClick={() => onAnswer(false)}>{t('common.cancel')}</Button>}
          <Button type="primary" htmlType="submit" autoFocus={takesFocus && kind !== 'prompt'}>
            {t('common.confirm')}
          </Button>
        </footer>
      </form>
    </div>
  );
}
