import { ArrowLeft, Moon, Settings, Sun } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { useThemeContext } from '../../../base/theme/ThemeProvider.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { SiderNavEntry } from '../../../base/widgets/SiderNavEntry.tsx';
import styles from './SiderFooter.module.css';

export function SiderFooter({ isOnSettings, onSettingsClick }: { isOnSettings: boolean; onSettingsClick(): void }) {
  const { t } = useTranslation();
  const { theme, setTheme } = useThemeContext();
  const isDark = theme === 'dark';

  function toggleTheme(): void {
    setTheme(isDark ? 'light' : 'dark').catch(() => toast.error(t('common.saveFailed')));
  }

  return (
    <div className={styles.footer}>
      <SiderNavEntry
        className="orvel-footer-action"
        icon={isOnSettings ? ArrowLeft : Settings}
        label={t(isOnSettings ? 'common.back' : 'common.settings')}
        isCurrent={isOnSettings}
        isMirrored={isOnSettings}
        onClick={onSettingsClick}
      />
      <IconButton
        className="orvel-shell-icon"
        icon={isDark ? Sun : Moon}
        label={t(isDark ? 'settings.lightMode' : 'settings.darkMode')}
        onClick={toggleTheme}
      />
    </div>
  );
}
