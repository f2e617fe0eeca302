import { useTranslation } from 'react-i18next';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { useWallet } from '../../../state/account/use-wallet.ts';
import styles from '../account.module.css';

export function Identity({ name }: { name: string }) {
  const { t } = useTranslation();
  const { user } = useAuth();
  const { plan } = useWallet().summary ?? {};

  return (
    <SettingRow
      label={
        <span className={styles.name}>
          <span className={styles.initial} aria-hidden>
            {Array.from(name.trim())[0]}
          </span>
          <bdi>{name}</bdi>
        </span>
      }
      description={
        <>
          <bdi>@{user?.username}</bdi> · <bdi>ID {user?.id}</bdi>
          {plan && ' · '}
          {plan && <bdi>{plan.title}</bdi>}
        </>
      }
    >
      <Button href="#/settings/commerce">{t('settings.commerce.title')}</Button>
    </SettingRow>
  );
}
