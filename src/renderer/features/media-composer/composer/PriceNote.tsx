import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MediaRequest } from '../../../../common/records/media.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { formatCreditCount } from '../../../state/account/credits.ts';
import { useWallet } from '../../../state/account/use-wallet.ts';
import styles from './composer.module.css';

/** What a generation will cost the account. It only tells: the host asks again before it orders. */
export function PriceNote({ request }: { request: MediaRequest }) {
  const { t, i18n } = useTranslation();
  const { wallet, summary, toCredits } = useWallet();
  const availableQuota = wallet && summary && Math.max(0, wallet.wallet_quota + summary.planQuota);
  const { profileId, prompt, count, resolution, duration } = request;
  const priced = { profileId, count, resolution, duration };
  const { data: quote, error } = useSWR(
    ['media.quote', priced, availableQuota],
    () => ipcBridge.mediaStudio.quote.invoke({ ...priced, prompt }).then(unwrapBridgeResult),
    { keepPreviousData: true },
  );

  function describe(): string {
    if (error) return t('settings.media.quoteUnavailable');
    if (!quote) return t('settings.media.quoting');
    const credits = formatCreditCount(quote.credits, i18n.language);
    if (quote.affordable) return t('settings.media.estimatedCredits', { credits });
    return t('settings.media.admissionInsufficient', { estimated: credits, available: toCredits(availableQuota) });
  }

  return (
    <p className={styles.note} role="status">
      {describe()}
    </p>
  );
}
