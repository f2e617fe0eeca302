import type { PageInput } from '../../../../common/embedded-view.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { findPaths } from './requests.ts';

const LINE_HEIGHT_PX = 40;
/** With a shortcut's modifier, searches and layout of ours that are no business of somebody who works in a page. */
const PAGE_SHORTCUTS = /^[bflp]$/i;
/** What a key reports while an input method has taken it. */
const COMPOSING_KEY_CODE = 229;

/**
 * Pixels of the page for each of the window's. At a zoom near the screen's own, one pixel of a frame is then a whole
 * number of the screen's, which keeps text sharp.
 */
export function getPageScale(): number {
  const scale = devicePixelRatio / Math.max(1, Math.round(devicePixelRatio));
  return Math.abs(scale - 1) <= 0.15 ? scale : 1;
}

/** Sends on what the pointer does over `surface`, and what is typed into `keys`, an unseen field. */
export function forwardInput(surface: HTMLElement, keys: HTMLTextAreaElement, send: (input: PageInput) => void) {
  const listening = new AbortController();
  const options = { signal: listening.signal, passive: false };

  function locate(event: MouseEvent) {
    const { left, top } = surface.getBoundingClientRect();
    const scale = getPageScale();
    return { x: (event.clientX - left) * scale, y: (event.clientY - top) * scale, modifiers: getModifiers(event) };
  }

  function sendMouse(kind: 'down' | 'up' | 'move', event: MouseEvent): void {
    send({ kind, ...locate(event), buttons: event.buttons, button: event.button, clicks: event.detail });
  }

  function press(event: MouseEvent): void {
    event.preventDefault();
    // An input method shows its candidates beside the field.
    keys.style.translate = `${event.offsetX}px ${event.offsetY}px`;
    keys.focus({ preventScroll: true });
    sendMouse('down', event);
  }

  function release(event: MouseEvent): void {
    // The mouse's back button would move the window's own history.
    event.preventDefault();
    sendMouse('up', event);
  }

  function turnWheel(event: WheelEvent): void {
    event.preventDefault();
    const unit = [getPageScale(), LINE_HEIGHT_PX, surface.clientHeight][event.deltaMode] ?? 1;
    send({ kind: 'wheel', ...locate(event), deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
  }

  function dragFiles(event: DragEvent): void {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    send({ kind: 'drag', ...locate(event) });
  }

  const endDrag = () => send({ kind: 'drag', x: -1, y: -1, modifiers: 0 });

  function dropFiles(event: DragEvent): void {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    const place = locate(event);
    findPaths(event.dataTransfer.files)
      .then((paths) => (paths.length > 0 ? send({ kind: 'drop', ...place, paths }) : endDrag()))
      .catch(toastFailure('common.failed'));
  }

  function sendKey(kind: 'key-down' | 'key-up', event: KeyboardEvent): void {
    const { key, code, keyCode } = event;
    if (event.isComposing || keyCode === COMPOSING_KEY_CODE || key === 'Dead') return;
    // Tab belongs to the page; as in a browser, F6 leads out of it.
    if (key === 'F6') {
      keys.closest<HTMLElement>('[tabindex]')?.focus();
      return;
    }
    // Control with Alt types characters on many keyboards.
    const isShortcut = event.metaKey || (event.ctrlKey && !event.altKey);
    // The view has a clipboard of its own; the text comes with the field's "paste".
    if ((isShortcut && keyCode === 'V'.charCodeAt(0)) || (event.shiftKey && key === 'Insert')) return;
    const typed = key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined;
    const text = kind === 'key-down' && !isShortcut ? typed : undefined;
    const modifiers = text && event.ctrlKey ? 0 : getModifiers(event);
    send({ kind, key, code, keyCode, modifiers, text });
    // The application's other shortcuts go on working.
    if (isShortcut && !PAGE_SHORTCUTS.test(key)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function insert(text: string): void {
    keys.value = '';
    send({ kind: 'text', text });
  }

  function paste(event: ClipboardEvent): void {
    event.preventDefault();
    const text = event.clipboardData?.getData('text/plain');
    if (text) insert(text);
  }

  function takeText(event: Event): void {
    if (!(event instanceof InputEvent) || event.isComposing) return;
    if (event.inputType === 'insertText' && event.data) insert(event.data);
    keys.value = '';
  }

  // A drag goes on outside the view.
  surface.addEventListener('pointerdown', ({ pointerId }) => surface.setPointerCapture(pointerId), options);
  surface.addEventListener('mousedown', press, options);
  surface.addEventListener('mouseup', release, options);
  surface.addEventListener('mousemove', (event) => sendMouse('move', event), options);
  surface.addEventListener('mouseleave', (event) => sendMouse('move', event), options);
  surface.addEventListener('contextmenu', (event) => event.preventDefault(), options);
  surface.addEventListener('wheel', turnWheel, options);
  surface.addEventListener('dragover', dragFiles, options);
  surface.addEventListener('dragleave', endDrag, options);
  surface.addEventListener('drop', dropFiles, options);
  keys.addEventListener('keydown', (event) => sendKey('key-down', event), options);
  keys.addEventListener('keyup', (event) => sendKey('key-up', event), options);
  keys.addEventListener('compositionupdate', ({ data }) => send({ kind: 'composition', text: data }), options);
  keys.addEventListener('compositionend', ({ data }) => insert(data), options);
  keys.addEventListener('paste', paste, options);
  keys.addEventListener('input', takeText, options);
  return () => listening.abort();
}

function getModifiers({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return Number(altKey) + Number(ctrlKey) * 2 + Number(metaKey) * 4 + Number(shiftKey) * 8;
}
