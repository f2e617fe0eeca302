import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import type { CreditRecord } from '../../../../common/api/account.ts';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EmptyState, FailedState, Skeleton } from '../../../base/widgets/states.tsx';
import styles from '../account.module.css';

const { commerce, balanceChanged } = ipcBridge.rezuAccount;
const SOURCE_TEXTS = { plan: 'settings.commerce.planCredits', wallet: 'settings.commerce.purchasedCredits' };

interface ActivityProps {
  kind: 'usage' | 'redemptions';
  toCredits(quota: number): string;
}

export function Activity({ kind, toCredits }: ActivityProps) {
  const { t, i18n } = useTranslation();
  const [page, setPage] = useState(1);
  const { data, error, mutate } = useSWR(['account.activity', kind, page], () =>
    commerce.invoke(kind === 'usage' ? { kind, page } : { kind }),
  );
  useEffect(() => balanceChanged.on(() => void mutate()), [mutate]);

  if (error || data?.success === false) {
    return <FailedState title={t('settings.commerce.operationFailed')} onRetry={() => mutate()} />;
  }
  const records = data?.usage?.items ?? data?.redemptions;
  if (!records) return <Skeleton rows={4} />;
  if (records.length === 0 && page === 1) return <EmptyState text={t('settings.commerce.emptyRecords')} />;

  function describeAmount({ quota, state }: CreditRecord) {
    const credits = toCredits(quota);
    if (state === 'reserved') return t('settings.commerce.reservedCredits', { credits });
    const sign = kind === 'usage' && state !== 'refunded' ? '−' : '+';
    return (
      <span>
        <bdi dir="ltr">{sign + credits}</bdi> {t('settings.commerce.credits')}
      </span>
    );
  }

  return (
    <>
      {records.map((record) => (
        <SettingRow
          key={record.id}
          label={
            <bdi>{record.title ?? t(`settings.commerce.${kind === 'usage' ? 'modelCall' : 'purchasedCredits'}`)}</bdi>
          }
          description={
            <>
              {formatDateTime(record.created_at * 1000, i18n.language)}
              {record.source && ` · ${t(SOURCE_TEXTS[record.source])}`}
              {record.task_id && ` · ${t('settings.commerce.taskReference')} `}
              <bdi title={record.task_id}>{record.task_id?.slice(-12)}</bdi>
            </>
          }
        >
          {record.state === 'refunded' && <Badge tone="info">{t('settings.commerce.refunded')}</Badge>}
          {describeAmount(record)}
        </SettingRow>
      ))}
      {(page > 1 || data?.usage?.has_more) && (
        <div className={styles.pages}>
          <Button disabled={page === 1} onClick={() => setPage(page - 1)}>
            {t('settings.commerce.previous')}
          </Button>
          <Button disabled={!data?.usage?.has_more} onClick={() => setPage(page + 1)}>
            {t('settings.commerce.next')}
          </Button>
        </div>
      )}
    </>
  );
}
