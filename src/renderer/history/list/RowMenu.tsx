/*
 * Draws the menu button of a list row and loads the actual popup only once it is opened. Whether
 * it is open is the parent's state: the button and the popup only ask for a change through
 * `onOpenChange`.
 */
import { clsx } from 'clsx';
import { Ellipsis } from 'lucide-react';
import { Suspense, useRef } from 'react';
import type { MenuProps } from '../../kit/index.ts';
import { useLayoutContext } from '../../layout/layout-context.ts';
import item from '../../sider/SiderItem.module.css';
import { lazyView } from '../../utils/lazy-view.ts';
import icon from '../../widgets/IconButton.module.css';
import styles from './Row.module.css';

const MenuPopup = lazyView(() => import('./MenuPopup.tsx'), 'MenuPopup');

interface RowMenuProps {
  label: string;
  tabIndex: number;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
  /**
   * Called only while the menu is open, so closed rows do not build their entries.
   */
  getItems(): MenuProps['items'];
}

/** A bare button until it is opened: the kit's popups are too heavy for each row of a list that scrolls. */
export function RowMenu({ label, tabIndex, isOpen, onOpenChange, getItems }: RowMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const isMobile = useLayoutContext()?.isMobile;

  // Focus goes back to the button, or keyboard users would lose their place. `preventScroll` keeps
  // the list from jumping.
  function close(): void {
    onOpenChange(false);
    button.current?.focus({ preventScroll: true });
  }

  // `Suspense` wraps the popup alone, so the button stays visible while the popup's code is
  // loading.
  return (
    <span className={styles.menu}>
      <button
        ref={button}
        type="button"
        className={clsx(icon.button, icon.small, item.menu, (isMobile || isOpen) && item.shown)}
        tabIndex={tabIndex}
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => onOpenChange(!isOpen)}
      >
        <Ellipsis size={14} aria-hidden />
      </button>
      <Suspense>{isOpen && <MenuPopup items={getItems()} onClose={close} />}</Suspense>
    </span>
  );
}
