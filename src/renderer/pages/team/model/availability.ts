import {
  CONTEXT_RESET_AVAILABILITIES,
  type MemberAvailability,
  type MemberRuntimeStatus,
  type SlotRezu,
  TEAM_ERROR_CODES,
} from '../../../../common/records/team.ts';
import { hasErrorCode } from '../../../../common/values.ts';

export type TeamWarmupPhase = 'warming' | 'ready' | 'error';

export interface AvailabilityInputs {
  runtimeStatus?: MemberRuntimeStatus;
  isWarming: boolean;
  work?: SlotRezu;
  sessionStopped: boolean;
  fallback: MemberAvailability;
}

const REASON_NAMES: Partial<Record<MemberAvailability, string>> = {
  session_stopped: 'sessionStopped',
  leader_not_targetable: 'leaderNotTargetable',
};

/** What the member will still do by itself. */
export function countQueued(work: SlotRezu | undefined): number {
  return (work?.queued_foreground_count ?? 0) + (work?.queued_background_count ?? 0) - (work?.held_count ?? 0);
}

export function deriveMemberAvailability(inputs: AvailabilityInputs): MemberAvailability {
  const { runtimeStatus, isWarming, work, sessionStopped, fallback } = inputs;
  const block = work?.blocked_reason;
  if (sessionStopped || block === 'session_stopped') return 'session_stopped';
  if (block === 'removing') return 'removing';
  if (isWarming || runtimeStatus === 'pending' || block === 'runtime_starting') return 'initializing';
  if (runtimeStatus === 'dormant') return 'dormant';
  if (runtimeStatus === 'failed' || block === 'runtime_failed') return 'failed';
  if (work?.active_turn_id || countQueued(work) > 0) return 'busy';
  // The fallback is as old as the team's record: the work that it saw is over.
  return runtimeStatus === 'ready' || (work && fallback === 'busy') ? 'ready' : fallback;
}

export function availabilityToWarmupStatus(availability: MemberAvailability): MemberRuntimeStatus {
  if (availability === 'ready' || availability === 'busy') return 'ready';
  if (availability === 'initializing') return 'pending';
  return availability === 'failed' ? 'failed' : 'dormant';
}

export function warmupPhaseToAvailability(phase: TeamWarmupPhase): MemberAvailability {
  return ({ ready: 'ready', error: 'failed', warming: 'initializing' } as const)[phase];
}

export function availabilityReasonKey(availability: MemberAvailability): string {
  if (availability === 'ready') return 'team.agentActions.label';
  return `team.agentActions.disabled.${REASON_NAMES[availability] ?? availability}`;
}

export function teamErrorReasonKey(error: unknown): string {
  const reason = CONTEXT_RESET_AVAILABILITIES.find(
    (each) => each !== 'ready' && hasErrorCode(error, TEAM_ERROR_CODES[each]),
  );
  return reason ? availabilityReasonKey(reason) : 'team.agentActions.contextReset.failed';
}
