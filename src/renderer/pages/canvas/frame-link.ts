import { CANVAS_READY, CANVAS_TEXT_KEYS, type CanvasMessage } from '../../../common/canvas-protocol.ts';
import { readPrimaryButtonColors, toast } from '../../base/kit/index.ts';
import { getTextDirection } from '../../base/language/direction.ts';
import { i18n } from '../../base/language/i18n.ts';
import { getDocumentTheme, onDocumentLookChange } from '../../base/theme/document-theme.ts';
import { createPageBox, type PageBox } from '../../features/in-app-browser/page-box.ts';

const ANSWER_TIMEOUT_MS = 30_000;
const VARIABLES = [
  '--bg-base',
  '--bg-hover',
  '--border-base',
  '--danger',
  '--font-size-body',
  '--primary',
  '--text-primary',
  '--text-secondary',
];

/** By their addresses: canvases that were left and are not stored yet. They go on trying. */
const unsaved = new Map<string, { box: PageBox; frame: HTMLIFrameElement; stopSharing(): void }>();

/**
 * Until the returned function is called. The frame then lives on, unseen, until the last stroke is stored: what a page
 * sends as it ends may carry no more than 64 kB.
 */
export function showCanvas(
  slot: HTMLElement,
  url: string,
  title: string,
  onLoad: (frame: HTMLIFrameElement) => void,
): () => void {
  const left = unsaved.get(url);
  unsaved.delete(url);
  const canvas = left ?? createFrame();
  const { box, frame, stopSharing } = canvas;
  let hasLoaded = left !== undefined;
  frame.onload = () => {
    hasLoaded = true;
    onLoad(frame);
  };
  frame.title = title;
  const hide = box.showIn(slot);
  if (left) {
    onLoad(frame);
  } else {
    frame.src = url;
    box.element.append(frame);
  }

  return () => {
    hide();
    frame.title = '';
    const leaving = { ...canvas };
    // Whoever is back before the answer must not find, and go on with, what was stored before it.
    if (hasLoaded) unsaved.set(url, leaving);
    void askCanvas(hasLoaded ? frame : undefined, 'save').then((isSaved) => {
      if (hasLoaded && unsaved.get(url) !== leaving) return;
      if (!isSaved) return toast.error(i18n.t('common.canvasReturnFailed'));
      unsaved.delete(url);
      stopSharing();
      box.remove();
    });
  };
}

function createFrame() {
  const frame = document.createElement('iframe');
  frame.allow = 'clipboard-write';
  frame.sandbox.value = 'allow-scripts allow-same-origin allow-downloads allow-forms allow-popups';
  return { box: createPageBox(), frame, stopSharing: shareLook(frame) };
}

/** The canvas gets the window's theme, language and texts, now and when they change. */
function shareLook(frame: HTMLIFrameElement): () => void {
  function sendLook(): void {
    const style = getComputedStyle(document.body);
    const button = readPrimaryButtonColors();
    const look = {
      theme: getDocumentTheme(),
      language: i18n.language,
      direction: getTextDirection(i18n.language),
      variables: {
        ...Object.fromEntries(VARIABLES.map((name) => [name, style.getPropertyValue(name)])),
        '--button-fill': button.fill,
        '--button-text': button.text,
      },
      texts: Object.fromEntries(Object.entries(CANVAS_TEXT_KEYS).map(([name, key]) => [name, i18n.t(key)])),
    };
    post(frame, { type: 'look', look });
  }

  function hearReady({ source, data }: MessageEvent): void {
    if (source === frame.contentWindow && data === CANVAS_READY) sendLook();
  }

  addEventListener('message', hearReady);
  i18n.on('languageChanged', sendLook);
  const stopFollowing = onDocumentLookChange(sendLook);
  return () => {
    removeEventListener('message', hearReady);
    i18n.off('languageChanged', sendLook);
    stopFollowing();
  };
}

/** Whether the canvas has done it. */
export async function askCanvas(frame: HTMLIFrameElement | undefined, type: 'save' | 'export'): Promise<boolean> {
  if (!frame) return type === 'save';
  const { port1, port2 } = new MessageChannel();
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(resolve, ANSWER_TIMEOUT_MS, false);
  port1.onmessage = ({ data }) => resolve(data === true);
  post(frame, { type }, [port2]);
  const isDone = await promise;
  clearTimeout(timer);
  port1.close();
  return isDone;
}

function post(frame: HTMLIFrameElement, message: CanvasMessage, ports?: MessagePort[]): void {
  frame.contentWindow?.postMessage(message, new URL(frame.src).origin, ports);
}
