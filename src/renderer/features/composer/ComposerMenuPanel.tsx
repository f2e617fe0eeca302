import { clsx } from 'clsx';
import { type ComponentProps, type ReactNode, type UIEvent, useEffect, useRef } from 'react';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import styles from './ComposerMenuPanel.module.css';

const NEAR_END_PX = 48;

interface Props {
  /** For `aria-controls` of the text that steers the list. */
  id?: string;
  /** The list's accessible name. */
  label: string;
  title?: string;
  hint?: string;
  activeIndex: number;
  itemCount: number;
  loading?: boolean;
  maxHeight?: string;
  /** Called at every scroll near the end. */
  onReachEnd?(): void;
  children: ReactNode;
}

/** The frame of a composer's floating lists. It keeps the active option in sight. */
export function ComposerMenuPanel(props: Props) {
  const { title, activeIndex, itemCount, maxHeight = 'min(34vh, 260px)' } = props;
  const listRef = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (activeIndex >= itemCount) return;
    listRef.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [activeIndex, itemCount]);

  function onScroll({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent): void {
    if (scrollHeight - scrollTop - clientHeight <= NEAR_END_PX) props.onReachEnd?.();
  }

  return (
    <div className={styles.frame}>
      {title && (
        <div className={styles.header}>
          <span className={styles.title}>{title}</span>
          <EllipsisText>{props.hint}</EllipsisText>
        </div>
      )}
      <div
        ref={listRef}
        id={props.id}
        role="listbox"
        aria-label={props.label}
        aria-busy={props.loading}
        tabIndex={-1}
        className={styles.list}
        style={{ maxBlockSize: maxHeight }}
        onScroll={onScroll}
      >
        {props.children}
      </div>
    </div>
  );
}

export function ComposerMenuOption({
  isActive,
  onHover,
  className,
  ...button
}: ComponentProps<'button'> & { isActive: boolean; onHover(): void }) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={isActive}
      tabIndex={-1}
      className={clsx(styles.option, className)}
      // Not on entering: rows that scroll under a resting pointer would undo the arrow keys.
      onPointerMove={onHover}
      // The text keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      {...button}
    />
  );
}
