import { clsx } from 'clsx';
import { Ellipsis } from 'lucide-react';
import type { MenuProps } from '../../../base/kit/index.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import icon from '../../../base/widgets/IconButton.module.css';
import item from '../../../base/widgets/SiderItem.module.css';
import styles from './Row.module.css';

/** With the dialog that it opens: whoever chooses to rename a chat types at once. */
const MenuPopup = lazyView(
  () => Promise.all([import('./MenuPopup.tsx'), import('../actions/RenameDialog.tsx')]).then(([menu]) => menu),
  'MenuPopup',
);

interface RowMenuProps {
  label: string;
  tabIndex: number;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
  getItems(): MenuProps['items'];
}

/** A bare button until it is opened: the kit's popups are too heavy for each row of a list that scrolls. */
export function RowMenu({ label, tabIndex, isOpen, onOpenChange, getItems }: RowMenuProps) {
  const isMobile = useIsMobile();
  const close = () => onOpenChange(false);

  return (
    <span className={styles.menu}>
      <button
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
      <LazyBoundary onClose={close}>{isOpen && <MenuPopup items={getItems()} onClose={close} />}</LazyBoundary>
    </span>
  );
}
