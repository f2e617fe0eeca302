/*
 * Shows a page through EmbeddedView, with an optional navigation bar, and keeps the loading state,
 * history and zoom around it. Commands go down through the view ref, and what happens in the page
 * comes back as reports to receive, which updates state or calls the owner's props. Console lines
 * are reports too, and those that parsePageMessage recognises can navigate or change the zoom.
 * Zoom applies only to addresses that isZoomableLocalPage accepts.
 */
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageReport } from '../../../../common/embedded-view.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { ToolbarButton } from '../../../base/widgets/toolbar.tsx';
import { registerPageLeaver } from '../../../state/preview-tabs/viewer.ts';
import { isSafeFavicon } from '../address.ts';
import { EmbeddedView, type ViewHandle } from '../EmbeddedView.tsx';
import { offerToAgents } from './agent-offer.ts';
import { NavigationBar } from './NavigationBar.tsx';
import {
  CONTENT_WIDTH_SCRIPT,
  NAVIGATION_CAPTURE_SCRIPT,
  parsePageMessage,
  VIEWPORT_SCRIPT,
  ZOOM_CAPTURE_SCRIPT,
} from './page-scripts.ts';
import type { BrowserWebviewProps } from './props.ts';
import { useAddress } from './use-address.ts';
import styles from './webview.module.css';
import { isZoomableLocalPage, limitZoom, stepZoom } from './zoom.ts';

const FIT_DELAY_MS = 120;
const NO_HISTORY = { canGoBack: false, canGoForward: false };

export function DesktopWebview(props: BrowserWebviewProps) {
  const { tabId, showNavBar, isShown = true } = props;
  const { t, i18n } = useTranslation();
  const view = useRef<ViewHandle>(null);
  // Set by the opened report; until then there is no page to offer to agents.
  const contentsId = useRef<number>(undefined);
  // True while a local page has yet to be fitted. Only a successful measurement clears it, so
  // after a failed one the next document-ready tries again.
  const isFitPending = useRef(isZoomableLocalPage(props.url));
  const [isLoading, setLoading] = useState(true);
  const [history, setHistory] = useState(NO_HISTORY);
  const [zoom, setZoom] = useState(1);

  // The callback treats the address as a fresh start: history, zoom and the pending fit are reset
  // before loading. By contrast, navigate leaves all three as they are.
  const { address, getAddress, moveTo } = useAddress(props, (url) => {
    setHistory(NO_HISTORY);
    setLoading(true);
    setZoom(1);
    isFitPending.current = isZoomableLocalPage(url);
    view.current?.load({ url, startsOver: true });
  });
  const isZoomable = isZoomableLocalPage(address);

  // Covers a tab that comes to the front after its page was opened; prepareDocument covers a
  // document that gets ready while its tab is shown.
  useEffect(() => {
    if (isShown && contentsId.current !== undefined) offerToAgents(contentsId.current);
  }, [isShown]);

  useEffect(() => {
    if (tabId) return registerPageLeaver(tabId, (onAsked) => view.current?.leave(onAsked));
  }, [tabId]);

  function navigate(url: string): void {
    if (moveTo(url)) view.current?.load({ url });
  }

  async function fit(): Promise<void> {
    const contentWidth = Number(await view.current?.evaluate(CONTENT_WIDTH_SCRIPT));
    // A failed script yields undefined, which Number turns into NaN. The negated test catches that
    // as well as zero, where a plain "<= 0" would let NaN through. The view may also have gone
    // during the wait.
    if (!(contentWidth > 0) || !view.current) return;
    isFitPending.current = false;
    // A page 1600 wide in a view of 800 gives 0.5, which limitZoom then has the last word on.
    setZoom(limitZoom(view.current.getWidth() / contentWidth));
  }

  function prepareDocument(): void {
    // Each new document needs the scripts again, since what they set up went with the previous
    // one.
    for (const script of [NAVIGATION_CAPTURE_SCRIPT, VIEWPORT_SCRIPT]) void view.current?.evaluate(script);
    // A page that reloads itself in a tab behind must not draw the agent away from the one that the user watches.
    if (isShown && contentsId.current !== undefined) offerToAgents(contentsId.current);
    if (!isZoomableLocalPage(getAddress())) return;
    void view.current?.evaluate(ZOOM_CAPTURE_SCRIPT);
    if (isFitPending.current) setTimeout(fit, FIT_DELAY_MS);
  }

  function obeyPage(line: string): void {
    const message = parsePageMessage(line);
    // On a zoomable page a zoom message steps from the current value, and whatever other kind
    // remains sets it back to 1.
    if (message?.kind === 'navigate') navigate(message.url);
    else if (message && isZoomable) setZoom((now) => (message.kind === 'zoom' ? stepZoom(now, message.deltaY) : 1));
  }

  function receive(report: PageReport): void {
    const { type } = report;
    if (type === 'opened') contentsId.current = report.contentsId;
    else if (type === 'loading-started' || type === 'loading-stopped') setLoading(type === 'loading-started');
    else if (type === 'document-ready') prepareDocument();
    else if (type === 'console') obeyPage(report.text);
    else if (type === 'title' && report.value) props.onTitleChange?.(report.value);
    else if (type === 'favicon' && isSafeFavicon(report.value, location.origin)) props.onFaviconChange?.(report.value);
    else if (type === 'navigated') {
      // The page is already there, so its address is only recorded; going through navigate could
      // load it a second time.
      moveTo(report.url);
      setHistory(report);
    } else if (type === 'load-finished') {
      setLoading(false);
      props.onDidFinishLoad?.();
    } else if (type === 'load-failed' && report.isMainFrame) {
      // A failed frame inside the page does not get here, so it neither ends the loading state nor
      // reaches the owner.
      setLoading(false);
      props.onDidFailLoad?.(report.errorCode, report.errorDescription);
    }
  }

  const percent = new Intl.NumberFormat(i18n.language, { style: 'percent' });
  return (
    <>
      {showNavBar && (
        <NavigationBar
          address={address}
          isLoading={isLoading}
          history={{ ...history, go: (step) => view.current?.go(step) }}
          resolveUrlInput={props.resolveUrlInput}
          takesAddress={props.takesAddress}
          onNavigate={(url) => {
            // The page gets the keyboard afterwards even if moveTo declined the address and
            // nothing was loaded.
            navigate(url);
            view.current?.focus();
          }}
          onReload={() => view.current?.reload(true)}
        >
          {isZoomable && (
            <>
              <ToolbarButton title={t('preview.browser.resetZoom')} onClick={() => setZoom(1)}>
                {percent.format(1)}
              </ToolbarButton>
              <ToolbarButton title={t('preview.browser.fit')} onClick={fit}>
                {t('preview.browser.fit')}
              </ToolbarButton>
              <output className={styles.chip}>{percent.format(zoom)}</output>
            </>
          )}
        </NavigationBar>
      )}
      <div className={styles.page} data-waits={(isLoading && !showNavBar) || undefined}>
        <EmbeddedView
          ref={view}
          type="webview"
          partition={props.partition}
          getSource={() => ({ url: getAddress() })}
          isShown={isShown}
          zoom={isZoomable ? zoom : 1}
          onReport={receive}
        />
      </div>
      {isLoading && !showNavBar && (
        <div className={styles.layer}>
          <LoadingState text={t('preview.loading')} />
        </div>
      )}
    </>
  );
}
