import { Check, File, Folder } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, memo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import type { Picker, PickerEntry } from './picker.ts';
import styles from './WebFsPicker.module.css';

/** One stop for Tab; the arrow keys reach the rows. */
export function EntryList({ picker, onConfirm }: { picker: Picker; onConfirm(): void }) {
  const { t } = useTranslation();
  const { folder, status, entries, selected } = useStore(picker.store);

  function renderContent() {
    if (status === 'loading') return <LoadingState />;
    if (status === 'failed') return <FailedState title={t('fileSelection.webFsPicker.loadFailed')} />;
    if (entries.length === 0) {
      // Who chooses a folder sees no files, of which it may be full.
      return <EmptyState text={t(`fileSelection.webFsPicker.${picker.picksFolder ? 'noFolders' : 'empty'}`)} />;
    }
    return entries.map((entry) => (
      <EntryRow
        key={entry.fullPath}
        entry={entry}
        isSelected={selected.includes(entry.fullPath)}
        picker={picker}
        onConfirm={onConfirm}
      />
    ));
  }

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the list scrolls, and leads the keyboard to its rows
    <fieldset tabIndex={0} aria-label={folder} className={styles.list} onKeyDown={moveFocus}>
      {renderContent()}
    </fieldset>
  );
}

interface EntryRowProps {
  entry: PickerEntry;
  isSelected: boolean;
  picker: Picker;
  onConfirm(): void;
}

const EntryRow = memo(function EntryRow({ entry, isSelected, picker, onConfirm }: EntryRowProps) {
  const isClicked = useRef(false);

  function choose({ currentTarget: row, detail: clicks }: MouseEvent): void {
    // The first half of a double click may have opened the folder that stood here before.
    if (clicks > 1 && !isClicked.current) return;
    isClicked.current = true;
    if (clicks > 1 && !entry.isDir) {
      if (!isSelected) void picker.choose(entry);
      onConfirm();
      return;
    }
    // The row is about to go, and the keyboard's place with it.
    if (entry.isDir) row.parentElement?.focus();
    void picker.choose(entry);
  }

  return (
    <button
      type="button"
      tabIndex={-1}
      className={styles.row}
      aria-pressed={entry.isDir ? undefined : isSelected}
      onClick={choose}
    >
      {entry.isDir ? <Folder aria-hidden /> : <File aria-hidden />}
      <EllipsisText dir="auto">{entry.name}</EllipsisText>
      {isSelected && <Check className={styles.check} aria-hidden />}
    </button>
  );
});

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll('button')];
  const index = rows.findIndex((row) => row.matches(':focus'));
  const target = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 }[event.key];
  if (target === undefined) return;
  event.preventDefault();
  rows[target]?.focus();
}
