/*
 * Lays out a titled section and the labelled rows that can stand in it, and ties headings and
 * labels to what they name through generated ids.
 */
import { type ReactNode, useId } from 'react';
import styles from './Section.module.css';

interface SectionProps {
  title: string;
  description?: string;
  action?: ReactNode;
  children: ReactNode;
}

export function Section({ title, description, action, children }: SectionProps) {
  // Generated for each instance, so two sections with the same title still point to their own
  // headings.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId}>
      <header className={styles.header}>
        <div className={styles.text}>
          <h2 id={titleId} className={styles.title}>
            {title}
          </h2>
          {description && <p className={styles.description}>{description}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}

interface SettingRowProps {
  label: ReactNode;
  description?: ReactNode;
  /** Given a function, its control takes the id and is named by the label. */
  children?: ReactNode | ((id: string) => ReactNode);
}

export function SettingRow({ label, description, children }: SettingRowProps) {
  const id = useId();
  // Otherwise the label stays plain content, since a label element would point to an id that no
  // control was given.
  const isLabelled = typeof children === 'function';
  return (
    <div className={styles.row}>
      <div className={styles.text}>
        {isLabelled ? <label htmlFor={id}>{label}</label> : label}
        {description && <p className={styles.description}>{description}</p>}
      </div>
      <div className={styles.controls}>{isLabelled ? children(id) : children}</div>
    </div>
  );
}
