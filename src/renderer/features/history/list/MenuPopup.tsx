import { Dropdown } from '../../../base/kit/Dropdown.ts';
import type { MenuProps } from '../../../base/kit/index.ts';
import styles from './Row.module.css';

/** An open menu, which hangs from the button that it is laid over. */
export function MenuPopup({ items, onClose }: { items: MenuProps['items']; onClose(): void }) {
  return (
    <Dropdown open trigger={['click']} placement="bottomRight" menu={{ items }} onOpenChange={onClose}>
      <span className={styles.anchor} />
    </Dropdown>
  );
}
