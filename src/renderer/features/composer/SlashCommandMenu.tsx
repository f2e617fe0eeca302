import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { ComposerMenuOption, ComposerMenuPanel } from './ComposerMenuPanel.tsx';
import styles from './SlashCommandMenu.module.css';

export interface SlashMenuRow {
  key: string;
  label: string;
  description?: string;
  badge?: string;
  /** Positions in the label that follow each other. */
  highlightIndices?: number[];
}

export interface SlashCommandMenuProps {
  /** The option at an index gets this id, a hyphen and the index. */
  id?: string;
  title: string;
  hint?: string;
  items: readonly SlashMenuRow[];
  activeIndex: number;
  onHoverItem(index: number): void;
  onSelectItem(index: number): void;
}

export function SlashCommandMenu({ items, onHoverItem, onSelectItem, ...frame }: SlashCommandMenuProps) {
  return (
    <ComposerMenuPanel {...frame} label={frame.title} itemCount={items.length}>
      {items.map((row, index) => (
        <ComposerMenuOption
          key={row.key}
          id={frame.id && `${frame.id}-${index}`}
          isActive={index === frame.activeIndex}
          className={styles.row}
          onHover={() => onHoverItem(index)}
          onClick={() => onSelectItem(index)}
        >
          <RowLabel row={row} />
          <EllipsisText className={styles.description}>{row.description}</EllipsisText>
          {row.badge && <EllipsisText className={styles.badge}>{row.badge}</EllipsisText>}
        </ComposerMenuOption>
      ))}
    </ComposerMenuPanel>
  );
}

function RowLabel({ row: { label, highlightIndices = [] } }: { row: SlashMenuRow }) {
  const [start = 0] = highlightIndices;
  const end = start + highlightIndices.length;
  return (
    <EllipsisText dir="auto" className={styles.label} translate="no">
      {label.slice(0, start)}
      {end > start && <mark data-slash-highlight="true">{label.slice(start, end)}</mark>}
      {label.slice(end)}
    </EllipsisText>
  );
}
