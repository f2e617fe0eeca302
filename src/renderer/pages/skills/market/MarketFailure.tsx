/*
 * Turns a market error code into a translated alert with a retry button, which calls back without
 * arguments and does not wait for the result.
 */
import { useTranslation } from 'react-i18next';
import type { MarketErrorCode } from '../../../../common/records/skill-market.ts';
import { Alert, Button } from '../../../base/kit/index.ts';

export function MarketFailure({ code, onRetry }: { code: MarketErrorCode; onRetry(): unknown }) {
  const { t } = useTranslation();
  const retry = (
    <Button size="small" onClick={() => void onRetry()}>
      {t('settings.skillCenter.retry')}
    </Button>
  );
  return <Alert type="error" title={t(`settings.skillCenter.errors.${code}`)} action={retry} />;
}
