import { clsx } from 'clsx';
import { Check, type LucideIcon, Square, SquareCheck } from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { EllipsisText } from '../widgets/EllipsisText.tsx';
import { KestInlineSearchInput } from '../widgets/KestSearchInput.tsx';
import styles from './menu.module.css';

/** What stands inside a `Popup`. */

interface MenuItemProps extends ComponentProps<'button'> {
  icon?: LucideIcon;
  /** A second line. */
  description?: string;
  /** Given, the item is a choice and has room for a check mark. */
  isChecked?: boolean;
  isMultiple?: boolean;
  /** Stands in place of an icon. */
  leading?: ReactNode;
  trailing?: ReactNode;
}

export function MenuItem(props: MenuItemProps) {
  const { icon: Icon, description, isChecked, isMultiple, leading, trailing, className, children, ...button } = props;
  const role = isMultiple ? 'menuitemcheckbox' : 'menuitemradio';
  const Mark = isMultiple ? (isChecked ? SquareCheck : Square) : Check;
  return (
    <button
      type="button"
      {...(isChecked === undefined ? { role: 'menuitem' } : { role, 'aria-checked': isChecked })}
      className={clsx(styles.item, className)}
      {...button}
    >
      {Icon ? <Icon className={styles.icon} aria-hidden /> : leading}
      <span className={styles.texts}>
        <EllipsisText>{children}</EllipsisText>
        {description && (
          <span className={styles.description}>
            <bdi>{description}</bdi>
          </span>
        )}
      </span>
      {trailing}
      {isChecked !== undefined && (
        <Mark className={clsx(!isChecked && (isMultiple ? styles.icon : styles.unseen))} aria-hidden />
      )}
    </button>
  );
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return <EllipsisText className={styles.heading}>{children}</EllipsisText>;
}

export function MenuNote({ children }: { children: ReactNode }) {
  return <p className={styles.note}>{children}</p>;
}

export function MenuDivider() {
  return <hr className={styles.divider} />;
}

interface DropdownSearchSectionProps {
  showSearch: boolean;
  query: string;
  onQueryChange(query: string): void;
  onEnter?(): void;
  placeholder: string;
  searchTestId?: string;
  emptyText?: string;
  isEmpty?: boolean;
  children: ReactNode;
}

/** A list that scrolls, under a search field. */
export function DropdownSearchSection(props: DropdownSearchSectionProps) {
  const { showSearch, query, onQueryChange, onEnter, placeholder, searchTestId, emptyText, isEmpty, children } = props;

  function handleKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    // The menu may close, and the key would go on to the text that gets the focus back.
    event.preventDefault();
    onEnter?.();
  }

  return (
    <>
      {showSearch && (
        <KestInlineSearchInput
          value={query}
          onChange={onQueryChange}
          placeholder={placeholder}
          className={styles.search}
          data-testid={searchTestId}
          inputProps={{ onKeyDown: handleKey }}
        />
      )}
      <div className={styles.list} data-scrolls>
        {isEmpty ? <MenuNote>{emptyText}</MenuNote> : children}
      </div>
    </>
  );
}
