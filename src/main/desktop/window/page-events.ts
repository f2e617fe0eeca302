import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

/** Tells the log, the page and the system's browser what happens in a window. */
export function reportWindowEvents(window: AppWindow): void {
  window.on('load-finished', () => console.info('[Orvel Rure] Renderer did-finish-load'));
  window.on('load-failed', (failure) => console.error('[Orvel Rure] did-fail-load:', failure));
  window.on('unresponsive', () => console.warn('[Orvel Rure] Renderer became unresponsive'));
  window.on('closed', () => console.info('[Orvel Rure] Main window closed'));
  window.on('console-error', ({ message, source, line }) => {
    // A line of our own log, which the page has mirrored, would go to and fro for ever.
    if (message.includes('[Main:')) return;
    if (!/ReferenceError|TypeError|SyntaxError/.test(message)) return;
    console.error('[Orvel Rure] Renderer startup exception:', message, source, line);
  });

  window.on('devtools-changed', (isOpen) => ipcBridge.application.devToolsStateChanged.emit({ isOpen }));
  window.on('state-changed', (state, previous) => {
    // A maximised window stays so while it is minimised.
    if (state === 'minimized' || ![state, previous].includes('maximized')) return;
    ipcBridge.windowControls.maximizedChanged.emit({ is_maximized: state === 'maximized' });
  });
  window.on('external-link', (url) => {
    ipcBridge.shell.openExternal.invoke(url).catch(logFailure('[Orvel Rure] Failed to open a link:'));
  });
}
