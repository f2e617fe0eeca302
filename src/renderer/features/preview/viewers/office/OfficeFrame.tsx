import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isRecord } from '../../../../../common/values.ts';
import { getTextInUse } from '../../../../base/keyboard/focus.ts';
import { openExternalUrl } from '../../../../base/platform/external-link.ts';
import { FailedState, LoadingState } from '../../../../base/widgets/states.tsx';
import { previewErrorMessageKey } from '../../../../state/preview-tabs/read-file.ts';
import { usePreviewToolbarExtras } from '../../../../state/preview-tabs/viewer.ts';
import styles from '../viewers.module.css';

/** By the status of the answer. */
const FAILURES: Record<number, string> = {
  404: previewErrorMessageKey('not_found'),
  413: 'preview.oversized.title',
};

/** Well within the time after which a server that hears nothing ends. */
const HIDDEN_PAUSE_MS = 45_000;
const HIDDEN_REQUEST_MS = 1_000;

interface OfficeFrameProps {
  url: string;
  title: string;
  loadingText: string;
  onDrawn(): void;
  /** The document's server no longer answers. */
  onLost(): void;
}

/** The page that draws the document, without an origin of its own. It says how it fares. */
export function OfficeFrame({ url, title, loadingText, onDrawn, onLost }: OfficeFrameProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLIFrameElement>(null);
  const [outcome, setOutcome] = useState<{ failure?: string }>();
  const isShown = usePreviewToolbarExtras() !== null;

  const hear = useEffectEvent(({ source, data, ports }: MessageEvent<unknown>, signal: AbortSignal) => {
    if (source !== frame.current?.contentWindow || !isRecord(data)) return;
    if (data.kind === 'fetch') {
      const fetching = isShown ? fetchDocument(url, data.after, signal) : fetchAtTimes(url, data.after, signal);
      void fetching.then((answer) => ports[0]?.postMessage(answer));
    } else if (data.kind === 'link') {
      openExternalUrl(String(data.url)).catch((error: unknown) => console.error(t('messages.openLinkFailed'), error));
    } else if (data.kind === 'failed') {
      // The words of the libraries say nothing to a person.
      console.warn('[OfficeDocumentPreview] The document could not be drawn:', data.message);
      setOutcome({ failure: t(FAILURES[Number(data.status)] ?? 'preview.office.errors.unreadable') });
    } else if (data.kind === 'lost') {
      onLost();
    } else if (data.kind === 'typed') {
      const [letter, used] = [String(data.letter), getTextInUse()];
      // The first one calls the text. Others were on their way to the document while the window was busy.
      if (used && used !== frame.current) document.execCommand('insertText', false, letter);
      else document.body.dispatchEvent(new KeyboardEvent('keydown', { key: letter, bubbles: true }));
    } else if (data.kind === 'drawn') {
      setOutcome({});
      onDrawn();
    }
  });
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener('message', (event) => hear(event, listening.signal), listening);
    return () => listening.abort();
  }, [isShown]);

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
async function fetchDocument(pageUrl: string, after: unknown, signal: AbortSignal) {
  const url = new URL(pageUrl, location.href);
  url.searchParams.set('after', String(after));
  try {
    const response = await fetch(url, { signal });
    return { status: response.status, version: response.headers.get('etag'), bytes: await response.arrayBuffer() };
  } catch {
    // The page asks again: at once, or when its server is gone.
    return signal.aborted ? { status: 204 } : undefined;
  }
}

/** A browser has six connections to a server, for all its windows, and a hidden document must not hold one. */
async function fetchAtTimes(pageUrl: string, after: unknown, signal: AbortSignal) {
  await new Promise((resolve) => {
    setTimeout(resolve, HIDDEN_PAUSE_MS);
    signal.addEventListener('abort', resolve);
  });
  return signal.aborted ? { status: 204 } : fetchDocument(pageUrl, after, AbortSignal.timeout(HIDDEN_REQUEST_MS));
}
