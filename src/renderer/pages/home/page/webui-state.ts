import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';

const WEBUI_QUICK_STATUS_TTL_MS = 3000;

export type WebuiState = 'checking' | 'running' | 'stopped' | 'error';

let cached: { state: WebuiState; atMs: number } | undefined;

/** Whether the host serves browsers. */
export function useWebuiState(): WebuiState {
  const [state, setState] = useState(() => readCache() ?? 'checking');
  useEffect(() => {
    let isShown = true;
    function report(next: WebuiState): void {
      if (!isShown) return;
      cached = { state: next, atMs: Date.now() };
      setState(next);
    }
    const follow = ({ running }: { running: boolean }) => report(running ? 'running' : 'stopped');

    const known = readCache();
    if (known) setState(known);
    else ipcBridge.webui.getStatus.invoke().then(follow, () => report('error'));
    const stopFollowing = ipcBridge.webui.statusChanged.on(follow);
    return () => {
      isShown = false;
      stopFollowing();
    };
  }, []);
  return state;
}

function readCache(): WebuiState | undefined {
  return cached && Date.now() - cached.atMs < WEBUI_QUICK_STATUS_TTL_MS ? cached.state : undefined;
}
