/*
 * Shows the account's credits in the title bar and, in a popup, the balances with ways to buy,
 * redeem and look up usage. `useWallet` supplies all the figures; the trigger adds the plan's
 * credits before the purchased ones if the summary has an end time. Wallet and summary may both be
 * absent while the button is already shown, so they are read with optional chaining. The four
 * actions close the popup and lead to sections of one settings page.
 */
import { ChevronDown, Coins, Crown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { Button } from '../../../base/kit/index.ts';
import { getTextDirection } from '../../../base/language/direction.ts';
import { Popup } from '../../../base/menus/Popup.tsx';
import { Balances } from '../../../state/account/Balances.tsx';
import { useWallet } from '../../../state/account/use-wallet.ts';
import styles from './CreditsPopover.module.css';

export function CreditsPopover() {
  const { t, i18n } = useTranslation();
  const navigate = useNavigate();
  // Changes with each navigation, even one to the same path, so it serves as the popup's key.
  const { key } = useLocation();
  // `restart` runs on a click on the trigger and again from the button that appears when loading
  // has failed.
  const { wallet, summary, hasFailed, toCredits, restart } = useWallet();
  const text = (name: string) => t(`settings.commerce.${name}`);
  // The bar itself does not follow the language, so the direction is worked out here, for the
  // panel's content and for the side it aligns to.
  const direction = getTextDirection(i18n.language);
  // Returns a handler instead of navigating at once, so that `closing` can wrap it:
  // `open('plans')` leads to "/settings/commerce?section=plans" when it is clicked.
  const open = (section: string) => () => navigate(`/settings/commerce?section=${section}`);

  return (
    // A new key closes it. The title bar runs left to right in every language.
    <Popup
      key={key}
      kind="dialog"
      label={text('title')}
      side="bottom"
      align={direction === 'rtl' ? 'start' : 'end'}
      className={styles.panel}
      renderTrigger={(trigger) => (
        <button {...trigger} type="button" className={styles.trigger} onClick={restart}>
          <Coins size={16} role="img" aria-label={text('title')} />
          {summary?.endsAtMs !== undefined && (
            <>
              <span title={text('planCredits')}>{toCredits(summary.planQuota)}</span>
              <span aria-hidden>·</span>
              <Crown size={16} aria-hidden />
            </>
          )}
          <span title={text('purchasedCredits')}>{toCredits(wallet?.wallet_quota)}</span>
          <span className={styles.unit}>{text('credits')}</span>
          <ChevronDown size={14} aria-hidden />
        </button>
      )}
    >
      {(closing) => (
        <div dir={direction} className={styles.content}>
          <header>
            <h2>{text('title')}</h2>
            <p>{summary?.plan?.title ?? text('startWithSkills')}</p>
          </header>
          <Balances {...{ wallet, summary, toCredits }} />
          {hasFailed && (
            <Button block danger onClick={restart}>
              {text('operationFailed')}
            </Button>
          )}
          <div className={styles.actions}>
            <Button type="primary" onClick={closing(open('plans'))}>
              {text('subscribePlan')}
            </Button>
            <Button onClick={closing(open('credits'))}>{text('buyCredits')}</Button>
            <Button type="text" onClick={closing(open('usage'))}>
              {text('usage')}
            </Button>
            <Button type="text" onClick={closing(open('redeem'))}>
              {text('redeem')}
            </Button>
          </div>
          <p className={styles.note}>{text('fundingRule')}</p>
        </div>
      )}
    </Popup>
  );
}
