import { useEffect } from 'react';
import { BROWSER_SESSION_PARTITION } from '../../../common/embedded-view.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { useStore } from '../../base/react/store.ts';
import { BLANK_PAGE_URL } from '../../state/preview-tabs/browser-tabs.ts';
import { updateTab } from '../../state/preview-tabs/operations.ts';
import { listRunningPages } from '../../state/preview-tabs/running-pages.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../state/preview-tabs/tab.ts';
import { getBrowserTabTitle, normalizeBrowserInput } from './address.ts';
import { BrowserWebview } from './BrowserWebview.tsx';
import { offerToAgents } from './webview/agent-offer.ts';
import styles from './webview/webview.module.css';

/** The web pages of all tabs, one above the other. Only the end of its tab ends a page. */
export function BrowserTabsHost() {
  const { activeTabId, isOpen, scopeKey, tabToAddress } = useStore(previewStore);
  useEffect(() => {
    // An agent of the next conversation must not steer a page that the user no longer sees.
    return () => {
      if (scopeKey !== null && isDesktopApp()) offerToAgents();
    };
  }, [scopeKey]);
  // In an order that never changes: an element that moves would load its page anew.
  const tabs = listRunningPages().sort((a, b) => (a.id < b.id ? -1 : 1));
  return tabs.map((tab) => (
    <BrowserTabView
      key={tab.id}
      tab={tab}
      isShown={isOpen && tab.id === activeTabId}
      takesAddress={tab.id === tabToAddress}
    />
  ));
}

interface BrowserTabViewProps {
  tab: PreviewTab;
  isShown: boolean;
  takesAddress: boolean;
}

function BrowserTabView({ tab, isShown, takesAddress }: BrowserTabViewProps) {
  const { id, content: url, content_type } = tab;
  const isBrowser = content_type === 'browser';
  return (
    <div className={styles.layer} inert={!isShown}>
      <BrowserWebview
        url={url || BLANK_PAGE_URL}
        tabId={id}
        partition={isBrowser ? BROWSER_SESSION_PARTITION : undefined}
        showNavBar
        isShown={isShown}
        takesAddress={takesAddress}
        resolveUrlInput={isBrowser ? normalizeBrowserInput : undefined}
        onUrlChange={(content) => (url || content !== BLANK_PAGE_URL) && updateTab(id, { content })}
        onTitleChange={(title) => updateTab(id, { title: title.trim() })}
        onFaviconChange={(favicon) => updateTab(id, { metadata: { favicon } })}
        onDidFinishLoad={() => url === BLANK_PAGE_URL && updateTab(id, { title: getBrowserTabTitle(url) })}
      />
    </div>
  );
}
