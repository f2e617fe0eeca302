import { useEffect } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { createKeptState } from '../../../state/messages/kept-state.ts';
import { type ToolStepItem, toToolStepItems } from './tool-steps.ts';

const useLoad = createKeptState<'idle' | 'loading' | 'failed' | ToolStepItem>('idle');

/** Fetches the rest of a shortened step, once, when it is wanted. */
export function useFullStep(step: ToolStepItem, isWanted: boolean) {
  const { key, status, fullRow } = step;
  // What was fetched while the tool ran is out of date when it has ended.
  const [load, setLoad] = useLoad(`${key}:${status}`);

  useEffect(() => {
    if (!isWanted || !fullRow || load !== 'idle') return;
    setLoad('loading');
    ipcBridge.database.getConversationMessage
      .invoke(fullRow)
      .then((row) => setLoad(toToolStepItems(row).find((each) => each.key === key) ?? 'failed'))
      .catch(() => setLoad('failed'));
  }, [isWanted, fullRow, key, load, setLoad]);

  return {
    shown: fullRow && typeof load === 'object' ? load : step,
    isLoading: load === 'loading',
    hasFailed: load === 'failed',
    retry: () => setLoad('idle'),
  };
}
