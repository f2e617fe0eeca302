import { useTranslation } from 'react-i18next';
import { Button, toast } from '../../base/kit/index.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { useCrossSessionMessageSetting } from '../../state/settings/cross-session-setting.ts';
import styles from './CrossSessionDisabledBanner.module.css';

export function CrossSessionDisabledBanner() {
  const { t } = useTranslation();
  const { enabled, setEnabled } = useCrossSessionMessageSetting();
  if (enabled) return null;
  const resume = () => setEnabled(true).catch(() => toast.error(t('settings.crossSessionMessageUpdateFailed')));

  return (
    <div role="status" className={styles.banner}>
      <EllipsisText>{t('settings.crossSessionMessageDisabledBanner')}</EllipsisText>
      <Button type="text" size="small" onClick={resume}>
        {t('settings.crossSessionMessageResume')}
      </Button>
    </div>
  );
}
