import { useTranslation } from 'react-i18next';
import { Spinner } from '../../base/widgets/Spinner.tsx';
import styles from './startup.module.css';

export function BackendStartingView() {
  const { t } = useTranslation();
  return (
    <div className={styles.screen} role="status">
      <Spinner size={28} />
      <h1 className={styles.heading}>{t('common.backendStartup.pendingSlow.title')}</h1>
      <p className={styles.description}>{t('common.backendStartup.pendingSlow.description')}</p>
    </div>
  );
}
