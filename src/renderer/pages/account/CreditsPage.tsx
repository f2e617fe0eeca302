import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { Section } from '../../base/forms/Section.tsx';
import { Alert, Button } from '../../base/kit/index.ts';
import { Skeleton } from '../../base/widgets/states.tsx';
import { TabStrip } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { Balances } from '../../state/account/Balances.tsx';
import { useWallet } from '../../state/account/use-wallet.ts';
import styles from './account.module.css';
import { Activity } from './credits/Activity.tsx';
import { Plans } from './credits/Plans.tsx';
import { RedeemDialog } from './credits/RedeemDialog.tsx';

const TAB_TEXTS = { plans: 'subscribePlan', credits: 'buyCredits', usage: 'usage', redemptions: 'redemptions' };
const TABS = ['plans', 'credits', 'usage', 'redemptions'] as const;

/** The account edition's page under /settings/commerce. `section` names a tab, or "redeem" for the dialog. */
export function CreditsPage() {
  const { t } = useTranslation();
  const { remote } = useAuth();
  const [query, setQuery] = useSearchParams();
  const { wallet, summary, hasFailed, toCredits, restart } = useWallet();
  const [isRedeeming, setRedeeming] = useState(false);
  const text = (name: string) => t(`settings.commerce.${name}`);
  const isAskedToRedeem = query.get('section') === 'redeem';
  const tab = TABS.find((name) => name === query.get('section')) ?? (isAskedToRedeem ? 'credits' : 'plans');
  // A paired browser may only look.
  const hasCodes = wallet?.redemption_enabled !== false;
  const canRedeem = hasCodes && !remote;

  function closeDialog(): void {
    setRedeeming(false);
    if (isAskedToRedeem) setQuery({ section: tab }, { replace: true });
  }

  const redeemButton = (name: string, type?: 'primary') =>
    canRedeem && (
      <Button type={type} onClick={() => setRedeeming(true)}>
        {text(name)}
      </Button>
    );

  return (
    <SettingsPageWrapper
      title={text('title')}
      description={text('description')}
      actions={redeemButton('redeem', 'primary')}
    >
      {hasFailed && (
        <Alert
          type="error"
          title={text('operationFailed')}
          action={<Button onClick={restart}>{t('common.retry')}</Button>}
        />
      )}
      <Section title={summary?.plan?.title ?? text('noPlan')} description={text('fundingRule')}>
        <Balances {...{ wallet, summary, toCredits }} />
      </Section>
      <div className={styles.stack}>
        <TabStrip
          tabs={TABS.map((key) => ({ key, label: text(TAB_TEXTS[key]) }))}
          activeTab={tab}
          onTabChange={(section) => setQuery({ section }, { replace: true })}
        />
        {tab === 'plans' && (
          <Section title={text('choosePlan')} description={text('renewalRule')} action={redeemButton('redeemPlan')}>
            {wallet ? <Plans plans={wallet.plans} toCredits={toCredits} /> : !hasFailed && <Skeleton />}
          </Section>
        )}
        {tab === 'credits' && (
          <Section title={text('buyCredits')} action={redeemButton('redeemCredits')}>
            <p className={styles.note}>
              {remote
                ? t('settings.account.errors.unavailable')
                : text(hasCodes ? 'purchaseHint' : 'activationPending')}
            </p>
          </Section>
        )}
        {(tab === 'usage' || tab === 'redemptions') && (
          <Section title={text('activity')}>
            <Activity key={tab} kind={tab} toCredits={toCredits} />
          </Section>
        )}
      </div>
      {canRedeem && (isRedeeming || isAskedToRedeem) && <RedeemDialog onClosed={closeDialog} />}
    </SettingsPageWrapper>
  );
}
