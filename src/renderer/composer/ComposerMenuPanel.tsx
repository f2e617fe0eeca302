import { type ReactNode, useEffect, useRef } from 'react';
import { EllipsisText } from '../widgets/EllipsisText.tsx';
import styles from './ComposerMenuPanel.module.css';

interface Props {
  /** For `aria-controls` of the text that steers the list. */
  id?: string;
  title: string;
  hint?: string;
  activeIndex: number;
  itemCount: number;
  /** Elements with the role "option". */
  children: ReactNode;
}

/** The frame of a composer's floating lists. It keeps the active option in sight. */
export function ComposerMenuPanel({ id, title, hint, activeIndex, itemCount, children }: Props) {
  const listRef = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (activeIndex >= itemCount) return;
    listRef.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [activeIndex, itemCount]);

  return (
    <div className={styles.frame}>
      <div className={styles.header}>
        <span className={styles.title}>{title}</span>
        <EllipsisText>{hint}</EllipsisText>
      </div>
      <div ref={listRef} id={id} role="listbox" aria-label={title} tabIndex={-1} className={styles.list}>
        {children}
      </div>
    </div>
  );
}
