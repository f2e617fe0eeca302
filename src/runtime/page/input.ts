import type { PageMessage } from '../window/messages.ts';

/** Keeps the browser's own shortcuts, menu and handling of dropped files out of the window. */
export function blockBrowserActions(post: (message: PageMessage) => void): void {
  const isMac = navigator.userAgent.includes('Macintosh');
  const cancel = (event: Event) => event.preventDefault();
  const cancelWheelZoom = (event: WheelEvent) => event.ctrlKey && event.preventDefault();

  addEventListener(
    'keydown',
    ({ key, code, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift, isComposing }) => {
      // A listener that may cancel the wheel slows all scrolling, so it is there only while Control is down.
      if (key === 'Control') addEventListener('wheel', cancelWheelZoom, { passive: false });
      if (!control && !meta) return;
      post({ type: 'shortcut', input: { type: 'keyDown', key, code, control, meta, alt, shift, isComposing } });
    },
    true,
  );
  addEventListener('keyup', (event) => event.ctrlKey || removeEventListener('wheel', cancelWheelZoom), true);
  onUnhandled('keydown', (event) => isBrowserShortcut(event, isMac) && cancel(event));

  onUnhandled('contextmenu', cancel);
  blockDrops();
}

/** The browser would open the file, or the link in a window of its own. */
export function blockDrops(): void {
  for (const name of ['dragover', 'drop'] as const) {
    onUnhandled(name, (event) => {
      const [target] = event.composedPath();
      const types = event.dataTransfer?.types ?? [];
      const isTaken = types.includes('Files')
        ? target instanceof HTMLInputElement && target.type === 'file'
        : !types.includes('text/uri-list') || (target instanceof HTMLElement && target.matches(':read-write'));
      if (!isTaken) event.preventDefault();
    });
  }
}

/** For a frame. The application's own shortcuts go on working in it: `post` gets their keys. */
export function blockBrowserActionsInFrame(post: (json: string) => void): void {
  if (window === window.top) return;
  blockDrops();
  const isMac = navigator.userAgent.includes('Macintosh');
  onUnhandled('keydown', (event) => {
    // A document is searched and printed with the browser's means.
    const isLeft = /^([fgp]|Control|Meta|Shift)$/i.test(event.key);
    if (!event.isTrusted || isLeft || !isBrowserShortcut(event, isMac)) return;
    event.preventDefault();
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    const pressed = { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat };
    post(JSON.stringify({ ...pressed, bubbles: true, cancelable: true, composed: true }));
  });
}

export function isBrowserShortcut(event: KeyboardEvent, isMac: boolean): boolean {
  if (/^F(1|3|5|6|7|12)$/.test(event.key)) return true;
  // The browser's task manager.
  if (event.key === 'Escape' && event.shiftKey) return true;
  // Control with Alt types characters on many keyboards.
  const hasModifier = isMac ? event.metaKey : event.ctrlKey && !event.altKey;
  if (!hasModifier) return false;
  if (event.key === 'Delete' || event.key === 'Backspace') return event.shiftKey;
  if (/^(Arrow.*|Home|End|Insert|Enter| |F4)$/.test(event.key)) return false;
  // Unlike `key`, the old `keyCode` names the Latin letter on a Cyrillic or Persian keyboard too.
  const letter = String.fromCharCode(event.keyCode);
  const lettersOfEditing = event.shiftKey ? 'VZ' : 'ACVXYZ';
  const lettersOfSystem = isMac ? 'HMQ' : '';
  return !(lettersOfEditing + lettersOfSystem).includes(letter);
}

/** Runs after all of the page's own listeners, wherever they stop the event, unless one of them has cancelled it. */
export function onUnhandled<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
): void {
  addEventListener(
    name,
    (event) => {
      const done = new AbortController();
      for (const node of event.composedPath()) {
        const runIfLast = (seen: Event) => {
          const isLast = seen === event && (event.cancelBubble || node === window);
          if (isLast && !event.defaultPrevented) listener(event);
        };
        node.addEventListener(name, runIfLast, { signal: done.signal });
      }
      setTimeout(() => done.abort());
    },
    true,
  );
}
