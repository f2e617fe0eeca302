import type { TFunction } from 'i18next';
import type { SlotRezu } from '../../../../common/records/team.ts';
import { countQueued } from './availability.ts';

const BLOCK_KEYS = {
  runtime_starting: 'team.rezu.runtimeStarting',
  runtime_failed: 'team.rezu.runtimeFailed',
  removing: 'team.rezu.removing',
  session_stopped: 'team.rezu.sessionStopped',
};

/** What a member's work means for its composer. */
export function describeComposer(work: SlotRezu | undefined, sessionStopped: boolean, t: TFunction) {
  const isClosed = work?.blocked_reason === 'runtime_failed' || work?.blocked_reason === 'removing';
  const isWorking = isInTurn(work) || (work?.state === 'queued' && countQueued(work) > 0);
  return {
    loading: isWorking && !sessionStopped && !isClosed,
    // A message starts a stopped session again.
    canSendMessage: sessionStopped || !isClosed,
    statusText: sessionStopped ? t(BLOCK_KEYS.session_stopped) : describeSlotRezuStatus(work, t),
  };
}

export function hasWorkToStop(work: SlotRezu | undefined): boolean {
  return Boolean(work?.active_turn_id) || countQueued(work) > 0 || isInTurn(work) || work?.state === 'paused';
}

function describeSlotRezuStatus(work: SlotRezu | undefined, t: TFunction): string | undefined {
  if (work?.blocked_reason) return t(BLOCK_KEYS[work.blocked_reason]);
  if (work?.held_count) return t('team.rezu.held', { count: work.held_count });
  const count = countQueued(work);
  if (count === 0 || work?.state === 'paused') return undefined;
  return isInTurn(work) ? t('team.rezu.processingWithQueued', { count }) : t('conversation.chat.processing');
}

function isInTurn(work: SlotRezu | undefined): boolean {
  return work?.state === 'starting' || work?.state === 'running';
}
