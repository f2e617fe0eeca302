/*
 * Gives an editing form its frame: titled cards that say when their settings take effect, and
 * labelled rows that hold one control. Card and row make their own ids with `useId`, so several
 * can stand on one page without their labels mixing.
 */
import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { Status } from '../../../base/forms/Status.tsx';
import styles from './editor.module.css';

interface EditorSectionCardProps {
  title: string;
  /** When a change takes effect: at once, or from the next conversation on. */
  legend: 'now' | 'next';
  extra?: ReactNode;
  children: ReactNode;
}

export function EditorSectionCard({ title, legend, extra, children }: EditorSectionCardProps) {
  const { t } = useTranslation();
  const titleId = useId();
  return (
    <section className={styles.card} aria-labelledby={titleId}>
      <header className={styles.cardHeader}>
        <h2 id={titleId}>{title}</h2>
        <Status tone={legend === 'now' ? 'success' : 'warning'}>
          {t(legend === 'now' ? 'settings.assistantEffectiveImmediately' : 'settings.assistantOnlyNewConversation')}
        </Status>
        {extra && <div className={styles.end}>{extra}</div>}
      </header>
      {children}
    </section>
  );
}

interface EditorFieldRowProps {
  label: string;
  icon?: LucideIcon;
  required?: boolean;
  hint?: ReactNode;
  /**
   * A function and not a node, because the row makes the id. The control has to put it on its own
   * element, or the label points at nothing.
   */
  children(id: string): ReactNode;
}

export function EditorFieldRow({ label, icon: Icon, required, hint, children }: EditorFieldRowProps) {
  const id = useId();
  return (
    <div className={styles.field}>
      <label htmlFor={id} className={styles.label} data-required={required}>
        {Icon && <Icon size={16} aria-hidden />}
        {label}
      </label>
      <div className={styles.control}>
        {children(id)}
        {hint && <div className={styles.hint}>{hint}</div>}
      </div>
    </div>
  );
}

/** A dropdown opens inside the form, so that it scrolls with it. */
export function findPopupRoot(control: HTMLElement): HTMLElement {
  // `closest` starts at the control itself, then climbs. An unmarked form falls back to the direct
  // parent, and a control without a parent to the body.
  return control.closest<HTMLElement>('[data-editor-popup-root]') ?? control.parentElement ?? document.body;
}
