import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { askAgain } from '../../../base/transport/ask-again.ts';
import type { TeamMessage } from '../../../features/chat/team-binding.ts';
import type { TeamRunView } from '../model/run-view.ts';
import { hasWorkToStop } from '../model/work-status.ts';

export interface SlotAddress {
  team_id: string;
  slot_id: string;
}

export async function interruptMember(slot: SlotAddress, message: TeamMessage): Promise<void> {
  try {
    await askAgain(() => ipcBridge.team.interruptAgent.invoke({ ...slot, ...message, reason: 'leader_intervention' }));
  } catch (error) {
    console.error('[TeamChatView] interrupt agent failed', error);
    toast.error(i18n.t('team.interruptAgentFailed'));
    throw error;
  }
}

export async function stopMember(slot: SlotAddress, runView: TeamRunView): Promise<void> {
  const { activeRun, slotRezuBySlot } = runView.get();
  if (!activeRun || !hasWorkToStop(slotRezuBySlot[slot.slot_id])) return;
  try {
    await ipcBridge.team.pauseSlotRezu.invoke({ ...slot, team_run_id: activeRun.team_run_id, reason: 'user_stop' });
    runView.applyLocalPause(slot.slot_id);
    void runView.reconcile('pause.result');
  } catch (error) {
    console.warn('[TeamChatView] pause slot work failed', error);
    if (isStaleRunPauseError(error) && (await runView.reconcile('pause.result')) !== 'failed') return;
    toast.error(i18n.t('team.stopAgentFailed'));
  }
}

/** The run ended while the request travelled. */
function isStaleRunPauseError(error: unknown): boolean {
  if (!isBackendHttpError(error) || error.status !== 400 || error.code !== 'BAD_REQUEST') return false;
  return /no active team run to pause|is not active/.test(error.backendMessage);
}
