import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageDialog, PageReport, PageSource, ViewRequest } from '../../../common/embedded-view.ts';
import { parseUrl } from '../../../common/values.ts';
import { isKeyboardFree } from '../../base/keyboard/typed-ahead.ts';
import { toast } from '../../base/kit/index.ts';
import { FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { BLANK_PAGE_URL } from '../../state/preview-tabs/browser-tabs.ts';
import { connectView, type ViewConnection } from './view/connection.ts';
import { forwardInput, getPageScale } from './view/input.ts';
import { PageQuestion } from './view/PageQuestion.tsx';
import { chooseFilesForPage, copyForPage, isUserAt } from './view/requests.ts';
import styles from './view/view.module.css';

export interface ViewHandle {
  load(source: PageSource): void;
  go(step: -1 | 1): void;
  /** Asked for by the person, or because a file has changed. */
  reload(isAsked?: boolean): void;
  /** Resolves to whether the page has gone; it may ask the person first. Nothing when it has had no input to lose. */
  leave(onAsked: () => void): Promise<boolean> | undefined;
  /** The value of a script in the page; nothing when it fails. */
  evaluate(script: string): Promise<unknown>;
  /** What is typed goes into the page. */
  focus(): void;
  /** In the page's pixels at zoom 1. */
  getWidth(): number;
}

/** A field that asks for the focus gets it with the page's first frame. */
const HAS_CARET_SCRIPT = `new Promise((tell) => requestAnimationFrame(() =>
  tell(document.activeElement?.matches('input, textarea, [contenteditable]'))))`;

interface EmbeddedViewProps extends ViewRequest {
  ref: Ref<ViewHandle>;
  /** Asked for at the start, and when the view is brought back after its browser has died. */
  getSource(): PageSource;
  /** A hidden view goes on running, but sends no frames. */
  isShown?: boolean;
  zoom?: number;
  onReport(report: PageReport): void;
}

/** A page that the host runs in a browser of its own. Desktop only. It fills its parent. */
export function EmbeddedView({
  ref,
  type,
  partition,
  getSource,
  isShown = true,
  zoom = 1,
  onReport,
}: EmbeddedViewProps) {
  const { t } = useTranslation();
  const canvas = useRef<HTMLCanvasElement>(null);
  const keys = useRef<HTMLTextAreaElement>(null);
  const view = useRef<ViewConnection>(undefined);
  const host = useRef('');
  const hasInput = useRef(false);
  /** Whether the person has asked for the next page, and done nothing else since. */
  const isAwaited = useRef(false);
  const leaving = useRef<{ onAsked(): void; end(isLeft: boolean): void }>(undefined);
  const [isOpen, setOpen] = useState(false);
  const [failure, setFailure] = useState<{ message?: string }>();
  const [question, setQuestion] = useState<{ dialog: PageDialog; host: string; takesFocus: boolean }>();

  useImperativeHandle(ref, () => ({
    load(source) {
      // The next view starts on its owner's source.
      if (failure) setFailure(undefined);
      else view.current?.send({ type: 'load', source });
    },
    go(step) {
      awaitPage();
      view.current?.send({ type: 'go', step });
    },
    reload(isAsked) {
      if (isAsked) awaitPage();
      if (failure) setFailure(undefined);
      else view.current?.send({ type: 'reload' });
    },
    leave(onAsked) {
      if (!hasInput.current || failure) return;
      const isAsked = leaving.current !== undefined;
      leaving.current?.end(false);
      return new Promise((end) => {
        leaving.current = { onAsked, end };
        if (isAsked) onAsked();
        // As for any other page that would take its place, the browser has it ask.
        else view.current?.send({ type: 'load', source: { url: BLANK_PAGE_URL } });
      });
    },
    evaluate: async (script) => view.current?.evaluate(script),
    focus: () => keys.current?.focus({ preventScroll: true }),
    getWidth: () => (canvas.current?.clientWidth ?? 0) * getPageScale(),
  }));

  function endLeaving(isLeft: boolean): void {
    leaving.current?.end(isLeft);
    leaving.current = undefined;
  }

  function awaitPage(): void {
    isAwaited.current = true;
    for (const type of ['pointerdown', 'keydown']) {
      window.addEventListener(type, () => (isAwaited.current = false), { capture: true, once: true });
    }
  }

  /** A sign-in shows its caret at once: a password that is typed there must not end up in the message to the agent. */
  async function takeFreeKeyboard(): Promise<void> {
    const hasCaret = await view.current?.evaluate(HAS_CARET_SCRIPT);
    if (hasCaret && (isAwaited.current || isKeyboardFree())) keys.current?.focus({ preventScroll: true });
    isAwaited.current = false;
  }

  const receive = useEffectEvent((report: PageReport) => {
    const { type } = report;
    if (type === 'opened') setOpen(true);
    else if (type === 'load-finished') void takeFreeKeyboard();
    else if (type === 'open-failed') setFailure(report);
    else if (type === 'navigated') {
      host.current = parseUrl(report.url)?.host ?? '';
      if (report.url === BLANK_PAGE_URL) endLeaving(true);
    } else if (type === 'dialog') {
      leaving.current?.onAsked();
      const takesFocus = leaving.current !== undefined || isUserAt(keys.current);
      setQuestion({ dialog: report, host: host.current, takesFocus });
    } else if (type === 'dialog-closed') setQuestion(undefined);
    else if (type === 'cursor') canvas.current?.style.setProperty('cursor', report.value);
    else if (type === 'downloaded') toast.success(t('settings.media.downloaded', { path: report.value }));
    else if (type === 'download-failed') toast.error(`${t('messages.downloadFailed')}: ${report.value}`);
    else if (type === 'copied' && isUserAt(keys.current)) copyForPage(report.value);
    else if (type === 'file-chooser' && isUserAt(keys.current)) {
      chooseFilesForPage(report.allowsMultiple, (paths) => view.current?.send({ type: 'choose-files', paths }));
    }
    onReport(report);
  });

  const sendSize = useEffectEvent(() => {
    const { width = 0, height = 0 } = canvas.current?.getBoundingClientRect() ?? {};
    const scale = getPageScale();
    if (width > 0 && height > 0)
      view.current?.send({ type: 'size', width: width * scale, height: height * scale, zoom });
  });
  const begin = useEffectEvent(({ send }: ViewConnection) => {
    sendSize();
    send({ type: 'show', isShown });
    send({ type: 'load', source: { ...getSource(), startsOver: true } });
  });

  const isWanted = failure === undefined;
  useEffect(() => {
    if (!isWanted || !canvas.current || !keys.current) return;
    const connection = connectView({ type, partition }, canvas.current, {
      onReport: (report) => receive(report),
      onLost() {
        endLeaving(true);
        setFailure((known) => known ?? {});
        receive({ type: 'loading-stopped' });
      },
    });
    view.current = connection;
    begin(connection);
    const stopForwarding = forwardInput(canvas.current, keys.current, (input) => {
      hasInput.current ||= !['move', 'wheel', 'drag'].includes(input.kind);
      connection.send({ type: 'input', input });
    });
    const sizes = new ResizeObserver(() => sendSize());
    sizes.observe(canvas.current);
    return () => {
      sizes.disconnect();
      stopForwarding();
      connection.close();
      endLeaving(false);
      setOpen(false);
      setQuestion(undefined);
    };
  }, [isWanted, type, partition]);

  // A page that was lost behind the scenes, as when the browsing data are cleared, begins anew under the user's eyes.
  const retry = useEffectEvent(() => setFailure(undefined));
  useEffect(() => {
    if (isShown) retry();
  }, [isShown]);

  const sent = useRef({ isShown, zoom });
  useEffect(() => {
    if (sent.current.zoom !== zoom) sendSize();
    if (sent.current.isShown !== isShown) view.current?.send({ type: 'show', isShown });
    sent.current = { isShown, zoom };
  }, [isShown, zoom]);

  function answer(accepts: boolean, text?: string): void {
    if (!accepts && question?.dialog.kind === 'beforeunload') endLeaving(false);
    view.current?.send({ type: 'answer-dialog', accepts, text });
    keys.current?.focus({ preventScroll: true });
  }

  return (
    <div className={styles.view} data-testid="embedded-view">
      <canvas ref={canvas} className={styles.screen} />
      <textarea
        ref={keys}
        className={styles.keys}
        aria-label={t('preview.browser.page')}
        autoComplete="off"
        spellCheck={false}
      />
      {question && <PageQuestion {...question} onAnswer={answer} />}
      {!isOpen && (
        <div className={styles.cover}>
          {failure ? (
            <FailedState
              title={t('preview.browser.stopped')}
              error={failure.message}
              onRetry={() => setFailure(undefined)}
            />
          ) : (
            <LoadingState text={t('preview.loading')} />
          )}
        </div>
      )}
    </div>
  );
}
