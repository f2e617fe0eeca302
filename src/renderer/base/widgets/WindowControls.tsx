/*
 * Draws minimize, maximize or restore, and close buttons for a frameless window on platforms other
 * than macOS. Whether the window is maximized is first asked over the bridge through SWR; later
 * change events write the new state into the same cache entry. A click only sends a request, and
 * the icon follows when the change event comes back.
 */
import { Copy, Minus, Square, X } from 'lucide-react';
import { useEffect } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { BridgeProvider } from '../../../common/bridge/endpoints.ts';
import { isFrameless, isMacPlatform } from '../platform/platform.ts';
import styles from './WindowControls.module.css';

const { minimize, maximize, unmaximize, close, isMaximized, maximizedChanged } = ipcBridge.windowControls;

/** The window's three buttons, where the system draws none. */
export function WindowControls() {
  return isFrameless() && !isMacPlatform() ? <Buttons /> : null;
}

function Buttons() {
  const { data: isLarge, error, mutate } = useSWR('window.isMaximized', () => isMaximized.invoke());
  // The event already carries the new state, so it goes into the cache without another query. What
  // `on` returns serves as the effect's cleanup.
  useEffect(() => maximizedChanged.on(({ is_maximized }) => mutate(is_maximized, { revalidate: false })), [mutate]);
  // Until the first answer `isLarge` is undefined and the button offers "Maximize"; a failed query
  // hides all three.
  if (error) return null;

  return (
    <div className={styles.controls} dir="ltr">
      <button type="button" aria-label="Minimize" onClick={() => ask(minimize)}>
        <Minus aria-hidden />
      </button>
      <button
        type="button"
        aria-label={isLarge ? 'Restore' : 'Maximize'}
        onClick={() => ask(isLarge ? unmaximize : maximize)}
      >
        {isLarge ? <Copy size={14} aria-hidden /> : <Square size={14} aria-hidden />}
      </button>
      <button type="button" aria-label="Close" className={styles.close} onClick={() => ask(close)}>
        <X aria-hidden />
      </button>
    </div>
  );
}

function ask(action: BridgeProvider<void>): void {
  action.invoke().catch((error) => console.error('The window did not obey:', error));
}
