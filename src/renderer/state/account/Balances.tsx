/*
 * Shows the plan's credits and the purchased ones side by side, each with a line on expiry. It can
 * be drawn before the wallet has arrived, because toCredits writes a dash for an undefined amount.
 */
import { useTranslation } from 'react-i18next';
import { formatDate } from '../../base/language/format.ts';
import styles from './Balances.module.css';
import type { Wallet } from './use-wallet.ts';

/** The two balances, each with how long it lasts. */
export function Balances({ wallet, summary, toCredits }: Pick<Wallet, 'wallet' | 'summary' | 'toCredits'>) {
  const { t, i18n } = useTranslation();
  // Without an end date, the plan gets a general hint in place of a date.
  const expiry = summary?.endsAtMs
    ? `${t('settings.commerce.expires')} ${formatDate(summary.endsAtMs, i18n.language)}`
    : t('settings.commerce.planExpiryHint');
  return (
    <dl className={styles.balances}>
      <div>
        <dt>{t('settings.commerce.planCredits')}</dt>
        <dd className={styles.figure}>{toCredits(summary?.planQuota)}</dd>
        <dd>{expiry}</dd>
      </div>
      <div>
        <dt>{t('settings.commerce.purchasedCredits')}</dt>
        <dd className={styles.figure}>{toCredits(wallet?.wallet_quota)}</dd>
        <dd>{t('settings.commerce.walletExpiryHint')}</dd>
      </div>
    </dl>
  );
}
