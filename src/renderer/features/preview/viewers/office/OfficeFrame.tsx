import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isRecord } from '../../../../../common/values.ts';
import { openExternalUrl } from '../../../../base/platform/external-link.ts';
import { FailedState, LoadingState } from '../../../../base/widgets/states.tsx';
import { previewErrorMessageKey } from '../../../../state/preview-tabs/read-file.ts';
import styles from '../viewers.module.css';

/** By the status of the answer. */
const FAILURES: Record<number, string> = {
  404: previewErrorMessageKey('not_found'),
  413: 'preview.oversized.title',
};

interface OfficeFrameProps {
  url: string;
  title: string;
  loadingText: string;
  onDrawn(): void;
  /** Its server no longer answers. */
  onLost(): void;
}

/** The page that draws the document, without an origin of its own. It says how it fares. */
export function OfficeFrame({ url, title, loadingText, onDrawn, onLost }: OfficeFrameProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLIFrameElement>(null);
  const [outcome, setOutcome] = useState<{ failure?: string }>();

  const hear = useEffectEvent(({ source, data, ports }: MessageEvent<unknown>, signal: AbortSignal) => {
    if (source !== frame.current?.contentWindow || !isRecord(data)) return;
    if (data.kind === 'fetch') {
      void fetchDocument(url, Number(data.after), signal).then((answer) => ports[0]?.postMessage(answer));
    } else if (data.kind === 'link') {
      openExternalUrl(String(data.url)).catch((error: unknown) => console.error(t('messages.openLinkFailed'), error));
    } else if (data.kind === 'failed') {
      // The words of the libraries say nothing to a person.
      console.warn('[OfficeDocumentPreview] The document could not be drawn:', data.message);
      setOutcome({ failure: t(FAILURES[Number(data.status)] ?? 'preview.office.errors.unreadable') });
    } else if (data.kind === 'lost') {
      onLost();
    } else if (data.kind === 'drawn') {
      setOutcome({});
      onDrawn();
    }
  });
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener('message', (event) => hear(event, listening.signal), listening);
    return () => listening.abort();
  }, []);

  return (
    <>
      <iframe ref={frame} className={styles.frame} title={title} src={url} sandbox="allow-scripts" />
      {(!outcome || outcome.failure !== undefined) && (
        <div className={styles.cover}>
          {outcome ? (
            <FailedState title={t('conversation.workspace.contextMenu.previewFailed')} error={outcome.failure} />
          ) : (
            <LoadingState text={loadingText} />
          )}
        </div>
      )}
    </>
  );
}

/** Behind the proxy the page's own requests would come without the login. */
async function fetchDocument(pageUrl: string, after: number, signal: AbortSignal) {
  const url = new URL(pageUrl, location.href);
  url.searchParams.set('after', String(after));
  try {
    const response = await fetch(url, { signal });
    return { status: response.status, version: response.headers.get('etag'), bytes: await response.arrayBuffer() };
  } catch {
    // The page asks again.
    return undefined;
  }
}
