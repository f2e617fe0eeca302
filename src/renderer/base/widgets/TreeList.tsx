import { clsx } from 'clsx';
import { ChevronRight } from 'lucide-react';
import { type ComponentProps, type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import { clamp } from '../values/clamp.ts';
import styles from './TreeList.module.css';

export interface TreeRow {
  key: string;
  depth: number;
  /** Absent for a row that has nothing to unfold. */
  isExpanded?: boolean;
}

interface TreeListProps<Row extends TreeRow> {
  label: string;
  /** The rows that can be seen, from the top. */
  rows: readonly Row[];
  /** Scrolled to once, as soon as it has a row. */
  selectedKey?: string | null;
  indentPx?: number;
  /** A click, Enter or Space. */
  onActivate(row: Row): void;
  /** The left and right arrows. */
  onToggle?(row: Row): void;
  /** A right click, or the keyboard's menu key. */
  onMenu?(row: Row, at: { x: number; y: number }): void;
  renderRow(row: Row): ReactNode;
  /** Buttons at the row's end, shown under the pointer and at the keyboard's place. Their clicks stay theirs. */
  renderActions?(row: Row): ReactNode;
  getRowProps?(row: Row): ComponentProps<'div'>;
}

/** A tree or list of any length that fills its parent. It is one stop for Tab, and arrow keys move through it. */
export function TreeList<Row extends TreeRow>(props: TreeListProps<Row>) {
  const { rows, selectedKey, indentPx = 12, onActivate, onToggle, onMenu } = props;
  const id = useId();
  const list = useRef<VirtuosoHandle>(null);
  const [cursorKey, setCursorKey] = useState(selectedKey);
  const indexOf = (key: string | null | undefined) => rows.findIndex((row) => row.key === key);
  const cursor = Math.max(indexOf(cursorKey), 0);

  const shownKey = useRef<string | null>(null);
  const selectedIndex = indexOf(selectedKey);
  useEffect(() => {
    if (selectedIndex < 0 || shownKey.current === selectedKey) return;
    setCursorKey(selectedKey);
    // The list must have measured itself, also when it was hidden until now.
    const timer = setTimeout(() => {
      shownKey.current = selectedKey ?? null;
      list.current?.scrollIntoView({ index: selectedIndex });
    }, 100);
    return () => clearTimeout(timer);
  }, [selectedKey, selectedIndex]);

  function moveTo(wanted: number): void {
    const index = clamp(wanted, 0, rows.length - 1);
    setCursorKey(rows[index]?.key);
    list.current?.scrollIntoView({ index });
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const row = rows[cursor];
    if (!row || event.target !== event.currentTarget) return;
    const isRightToLeft = getComputedStyle(event.currentTarget).direction === 'rtl';
    const [inwards, outwards] = isRightToLeft ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
    const parent = rows.findLastIndex(({ depth }, index) => index < cursor && depth < row.depth);
    const { key } = event;
    const place = { ArrowDown: cursor + 1, ArrowUp: cursor - 1, Home: 0, End: rows.length - 1 }[key];

    if (place !== undefined) moveTo(place);
    else if (key === 'Enter' || key === ' ') onActivate(row);
    else if (key === (row.isExpanded ? outwards : inwards) && row.isExpanded !== undefined) onToggle?.(row);
    else if (key === inwards && row.isExpanded) moveTo(cursor + 1);
    else if (key === outwards && parent >= 0) moveTo(parent);
    else if (key === 'ContextMenu' || (key === 'F10' && event.shiftKey)) {
      const box = document.getElementById(`${id}-${cursor}`)?.getBoundingClientRect();
      if (box) onMenu?.(row, { x: box.x + box.width / 2, y: box.bottom });
    } else return;
    event.preventDefault();
  }

  function renderItem(index: number, row: Row) {
    const { className, ...rowProps } = props.getRowProps?.(row) ?? {};
    const actions = props.renderActions?.(row);
    return (
      // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the tree holds focus and keys.
      <div
        id={`${id}-${index}`}
        role="treeitem"
        aria-level={row.depth + 1}
        aria-expanded={row.isExpanded}
        aria-selected={row.key === selectedKey}
        className={clsx(styles.row, index === cursor && styles.cursor, className)}
        style={{ paddingInlineStart: 8 + row.depth * indentPx }}
        onClick={({ target }) => {
          setCursorKey(row.key);
          if (!(target instanceof Element && target.closest('button'))) onActivate(row);
        }}
        onContextMenu={(event) => {
          if (!onMenu) return;
          event.preventDefault();
          setCursorKey(row.key);
          onMenu(row, { x: event.clientX, y: event.clientY });
        }}
        {...rowProps}
      >
        {props.renderRow(row)}
        {actions && <span className={styles.actions}>{actions}</span>}
      </div>
    );
  }

  return (
    <Virtuoso
      ref={list}
      role="tree"
      aria-label={props.label}
      aria-activedescendant={rows.length > 0 ? `${id}-${cursor}` : undefined}
      className={styles.list}
      data={rows}
      computeItemKey={(_, row) => row.key}
      increaseViewportBy={200}
      itemContent={renderItem}
      onKeyDown={onKeyDown}
    />
  );
}

/** Keeps its room also where there is nothing to unfold. */
export function TreeChevron({ isExpanded }: Pick<TreeRow, 'isExpanded'>) {
  return <ChevronRight size={14} className={styles.chevron} data-expanded={isExpanded} aria-hidden />;
}
