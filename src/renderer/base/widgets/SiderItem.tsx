import { clsx } from 'clsx';
import { Ellipsis, Pin } from 'lucide-react';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Dropdown } from '../kit/Dropdown.ts';
import { useIsMobile } from '../viewport/layout-context.ts';
import { EllipsisText } from './EllipsisText.tsx';
import { IconButton } from './IconButton.tsx';
import styles from './SiderItem.module.css';

interface SiderItemProps {
  icon: ReactNode;
  name: string;
  selected?: boolean;
  pinned?: boolean;
  menuItems?: { key: string; label: string; icon?: ReactNode; danger?: boolean }[];
  onMenuAction?(key: string): void;
  tabIndex?: number;
  onClick(): void;
  onContextMenu?(event: MouseEvent): void;
}

/** One row of a list in the sider, with its menu. */
export function SiderItem({ icon, name, selected, pinned, menuItems = [], onMenuAction, ...events }: SiderItemProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const [isMenuOpen, setMenuOpen] = useState(false);
  const hasMenu = menuItems.length > 0;

  return (
    <div className={clsx('orvel-sider-item', styles.row, selected && styles.selected)}>
      <button type="button" className={styles.open} aria-current={selected ? 'page' : undefined} {...events}>
        <span className={styles.icon}>
          <span>{icon}</span>
          {pinned && hasMenu && <Pin size={14} className={styles.pin} aria-hidden />}
        </span>
        <EllipsisText>{name}</EllipsisText>
      </button>
      {hasMenu && (
        <Dropdown
          trigger={['click']}
          placement="bottomRight"
          menu={{ items: menuItems, onClick: ({ key }) => onMenuAction?.(key) }}
          onOpenChange={setMenuOpen}
        >
          <IconButton
            size="small"
            icon={Ellipsis}
            label={t('common.more')}
            tooltip={null}
            tabIndex={events.tabIndex}
            aria-expanded={isMenuOpen}
            className={clsx(styles.menu, (isMobile || isMenuOpen) && styles.shown)}
          />
        </Dropdown>
      )}
    </div>
  );
}
