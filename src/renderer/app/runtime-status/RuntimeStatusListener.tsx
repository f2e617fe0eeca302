import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { authStore } from '../../base/auth/session.ts';
import { useStore } from '../../base/react/store.ts';
import type { RuntimeStatusDialogs } from './dialogs.ts';

/** Tells when a component that the application ships for its agents is missing or damaged. */
export function RuntimeStatusListener() {
  // Before that, the backend would refuse the socket.
  const isSignedIn = useStore(authStore, ({ status }) => status === 'authenticated');
  useEffect(() => (isSignedIn ? followRuntimeStatus() : undefined), [isSignedIn]);
  return null;
}

function followRuntimeStatus(): () => void {
  let dialogs: Promise<RuntimeStatusDialogs> | undefined;
  const logFailure = (error: unknown) => console.error('[RuntimeStatus] Failed to show the status:', error);
  const stopListening = ipcBridge.runtime.statusChanged.on((event) => {
    if (event.phase === 'failed')
      dialogs ??= import('./dialogs.ts').then((module) => module.startRuntimeStatusDialogs());
    dialogs?.then(({ handleStatus }) => handleStatus(event)).catch(logFailure);
  });
  return () => {
    stopListening();
    dialogs?.then(({ stop }) => stop()).catch(logFailure);
  };
}
