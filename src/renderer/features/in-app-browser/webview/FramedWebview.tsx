import { ExternalLink } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { parseUrl } from '../../../../common/values.ts';
import { getBrowserTabTitle, isHttpAddress } from '../address.ts';
import { NavigationBar } from './NavigationBar.tsx';
import type { BrowserWebviewProps } from './props.ts';
import { useAddress } from './use-address.ts';
import styles from './webview.module.css';

const SANDBOX = 'allow-scripts allow-forms allow-popups';

/** A browser has no host to run the page. Many sites refuse a frame without a word, so the way out is always there. */
export function FramedWebview(props: BrowserWebviewProps) {
  const { t } = useTranslation();
  const [loads, setLoads] = useState({ asked: 1, done: 0 });
  const reload = () => setLoads(({ asked, done }) => ({ asked: asked + 1, done }));
  const { address, moveTo } = useAddress(props, reload);
  const isWeb = isHttpAddress(address);
  const isForeign = isWeb && parseUrl(address)?.origin !== location.origin;

  function finishLoading(): void {
    setLoads(({ asked }) => ({ asked, done: asked }));
    // A frame does not tell its title.
    props.onTitleChange?.(getBrowserTabTitle(address));
    props.onDidFinishLoad?.();
  }

  return (
    <>
      {props.showNavBar && (
        <NavigationBar
          address={address}
          isLoading={loads.done < loads.asked}
          resolveUrlInput={props.resolveUrlInput}
          takesAddress={props.takesAddress}
          onNavigate={(next) => moveTo(next) && reload()}
          onReload={reload}
        />
      )}
      {isWeb && (
        <a className={styles.outside} href={address} target="_blank" rel="noreferrer">
          <ExternalLink size={14} aria-hidden />
          {t('common.openInSystemBrowser')}
        </a>
      )}
      <iframe
        key={loads.asked}
        className={styles.frame}
        title={t('preview.browser.page')}
        src={isWeb ? address : 'about:blank'}
        // A page of our own origin could reach into this window.
        sandbox={isForeign ? `${SANDBOX} allow-same-origin` : SANDBOX}
        referrerPolicy="no-referrer"
        onLoad={finishLoading}
      />
    </>
  );
}
