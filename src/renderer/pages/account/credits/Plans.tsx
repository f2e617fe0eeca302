import { useTranslation } from 'react-i18next';
import type { Plan } from '../../../../common/api/account.ts';
import { formatCurrency, formatNumber } from '../../../base/language/format.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EmptyState } from '../../../base/widgets/states.tsx';
import styles from '../account.module.css';

export function Plans({ plans, toCredits }: { plans: readonly Plan[]; toCredits(quota: number): string }) {
  const { t, i18n } = useTranslation();
  if (plans.length === 0) return <EmptyState text={t('settings.commerce.activationPending')} />;
  return (
    <ul className={styles.plans}>
      {plans.map(({ id, title, subtitle, price_amount, currency, total_amount, duration_value }, index) => (
        <li key={id}>
          <h3>
            <bdi>{title}</bdi> {index === 1 && <Badge tone="info">{t('settings.commerce.recommended')}</Badge>}
          </h3>
          <p className={styles.note}>
            <bdi>{subtitle}</bdi>
          </p>
          <p className={styles.price}>
            <bdi>{formatCurrency(price_amount, currency, i18n.language)}</bdi>{' '}
            <span className={styles.note}>
              /{' '}
              <bdi>
                {formatNumber(duration_value, i18n.language, { style: 'unit', unit: 'day', unitDisplay: 'long' })}
              </bdi>
            </span>
          </p>
          <p>
            <bdi>
              {toCredits(total_amount)} {t('settings.commerce.credits')}
            </bdi>
          </p>
          <p className={styles.note}>{t('settings.commerce.allCapabilities')}</p>
          <Badge>{t('settings.commerce.paymentPending')}</Badge>
        </li>
      ))}
    </ul>
  );
}
