import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { getLastNonSettingsPath } from '../../../base/navigation/last-page.ts';
import { isSettingsPath } from '../../../base/navigation/navigation.ts';
import { APP_ICON_URL } from '../../../base/platform/asset-url.ts';
import styles from './Brand.module.css';

const DEV_TOOLS_CLICKS = 3;
const MAX_CLICK_GAP_MS = 1000;

/** The icon and the name. In the settings the name leads back out. */
export function Brand({ onLeaveSettings }: { onLeaveSettings?: () => void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const isOnSettings = isSettingsPath(useLocation().pathname);
  const countClick = useBrandLogoDevtools();

  function leaveSettings(): void {
    void navigate(getLastNonSettingsPath());
    onLeaveSettings?.();
  }

  return (
    <div className={styles.brand}>
      <img src={APP_ICON_URL} alt="" className={styles.icon} draggable={false} onPointerUp={countClick} />
      {isOnSettings ? (
        <button
          type="button"
          className={styles.name}
          title={t('common.back')}
          aria-label={`${t('login.brand')}: ${t('common.back')}`}
          onClick={leaveSettings}
        >
          {t('login.brand')}
        </button>
      ) : (
        <span className={styles.name}>{t('login.brand')}</span>
      )}
    </div>
  );
}

function useBrandLogoDevtools(): () => void {
  const clicks = useRef({ count: 0, lastAtMs: 0 });
  return () => {
    const { count, lastAtMs } = clicks.current;
    const next = Date.now() - lastAtMs <= MAX_CLICK_GAP_MS ? count + 1 : 1;
    clicks.current = { count: next % DEV_TOOLS_CLICKS, lastAtMs: Date.now() };
    if (next < DEV_TOOLS_CLICKS) return;
    ipcBridge.application.openDevTools.invoke().catch((error) => console.error('Failed to open dev tools:', error));
  };
}
