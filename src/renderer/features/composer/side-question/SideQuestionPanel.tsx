import { type RefObject, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { findDirection } from '../../../base/values/text.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { placeSideQuestion } from './placement.ts';
import styles from './SideQuestionPanel.module.css';
import type { SideQuestion } from './use-side-question.ts';

/** The Enter that asked the question must not close its panel. */
const KEY_DELAY_MS = 200;
const DISMISS_KEYS = ['Escape', 'Enter', ' '];

interface Props extends SideQuestion {
  anchorRef: RefObject<HTMLElement | null>;
  parentTaskRunning: boolean;
  onDismiss(): void;
}

export function SideQuestionPanel({ question, answer, anchorRef, parentTaskRunning, onDismiss }: Props) {
  const { t } = useTranslation();
  const [placement, setPlacement] = useState(() => placeSideQuestion(anchorRef.current));
  const [hearsKeys, setHearsKeys] = useState(false);

  useEffect(() => {
    const timer = setTimeout(() => setHearsKeys(true), KEY_DELAY_MS);
    const place = () => setPlacement(placeSideQuestion(anchorRef.current));
    window.addEventListener('resize', place);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('resize', place);
    };
  }, [anchorRef]);

  useKeyDown(hearsKeys, (event) => {
    if (!DISMISS_KEYS.includes(event.key) || (event.key !== 'Escape' && isWriting(event.target))) return;
    event.preventDefault();
    onDismiss();
  });

  const title = t('conversation.sideQuestion.title');
  return createPortal(
    <>
      <div className={styles.backdrop} onClick={onDismiss} aria-hidden />
      <div role="dialog" aria-label={title} className={styles.panel} style={placement}>
        <header className={styles.note}>
          <h2 className={styles.title}>{title}</h2>
          {parentTaskRunning && <span>{t('conversation.sideQuestion.parentTaskRunning')}</span>}
        </header>
        <p dir={findDirection(question)} className={styles.question}>
          {question}
        </p>
        <div className={styles.answer} aria-live="polite">
          {answer === undefined ? (
            <span className={styles.waiting}>
              <Spinner />
              {t('conversation.sideQuestion.loading')}
            </span>
          ) : (
            <MarkdownView>{answer}</MarkdownView>
          )}
        </div>
        <p className={styles.note}>{t('conversation.sideQuestion.dismissHint')}</p>
      </div>
    </>,
    document.body,
  );
}

/** Who writes on while the answer comes would throw it away with the first blank. */
function isWriting(target: EventTarget | null): boolean {
  return target instanceof HTMLTextAreaElement && target.value !== '';
}
