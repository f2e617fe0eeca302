/*
 * Shows the settings tabs as a vertical navigation and leaves the opening of a path to the caller.
 * A tab's `group` becomes a heading before it, so the order of the list decides which tabs stand
 * under which heading.
 */
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { SiderNavEntry } from '../../base/widgets/SiderNavEntry.tsx';
import styles from './SettingsSider.module.css';
import { useSettingsTabs } from './tabs.ts';

export function SettingsSider({ onOpen }: { onOpen(path: string): void }) {
  const { t } = useTranslation();
  // Tabs are matched by prefix, so a path below '/settings/skills' still marks that tab.
  const { pathname } = useLocation();
  const tabs = useSettingsTabs();
  return (
    <nav className={styles.nav} aria-label={t('common.settings')}>
      {tabs.map(({ path, label, icon, group }) => (
        <Fragment key={path}>
          {group && <p className={styles.group}>{group}</p>}
          <SiderNavEntry icon={icon} label={label} isCurrent={pathname.startsWith(path)} onClick={() => onOpen(path)} />
        </Fragment>
      ))}
    </nav>
  );
}
