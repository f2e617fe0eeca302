import { BROWSER_SESSION_PARTITION } from '../../../common/embedded-view.ts';
import { BLANK_PAGE_URL } from '../../state/preview-tabs/browser-tabs.ts';
import type { PreviewContextValue } from '../../state/preview-tabs/context.ts';
import type { PreviewTab } from '../../state/preview-tabs/tab.ts';
import { getBrowserTabTitle, normalizeBrowserInput } from './address.ts';
import { BrowserWebview } from './BrowserWebview.tsx';
import styles from './webview/webview.module.css';

interface BrowserTabsHostProps extends Pick<PreviewContextValue, 'activeTabId' | 'updateTab'> {
  browserTabs: readonly PreviewTab[];
}

/** All browser tabs, one above the other in their positioned parent: a page lives on while another tab is shown. */
export function BrowserTabsHost({ browserTabs, activeTabId, updateTab }: BrowserTabsHostProps) {
  return browserTabs.map(({ id, content }) => (
    <BrowserTabView key={id} tabId={id} url={content} isShown={id === activeTabId} updateTab={updateTab} />
  ));
}

interface BrowserTabViewProps extends Pick<PreviewContextValue, 'updateTab'> {
  tabId: string;
  url: string;
  isShown: boolean;
}

function BrowserTabView({ tabId, url, isShown, updateTab }: BrowserTabViewProps) {
  return (
    <div className={styles.layer} inert={!isShown}>
      <BrowserWebview
        url={url || BLANK_PAGE_URL}
        partition={BROWSER_SESSION_PARTITION}
        showNavBar
        isShown={isShown}
        resolveUrlInput={normalizeBrowserInput}
        onUrlChange={(content) => (url || content !== BLANK_PAGE_URL) && updateTab(tabId, { content })}
        onTitleChange={(title) => updateTab(tabId, { title: title.trim() })}
        onFaviconChange={(favicon) => updateTab(tabId, { metadata: { favicon } })}
        onDidFinishLoad={() => url === BLANK_PAGE_URL && updateTab(tabId, { title: getBrowserTabTitle(url) })}
      />
    </div>
  );
}
