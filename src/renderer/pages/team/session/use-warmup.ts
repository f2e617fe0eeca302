/*
 * Asks the backend to ensure the team's session, and turns its answer and its events into one
 * phase and a report for each member. The answer and the session events both set the phase, and
 * the later one wins. A retry and a reconnection both raise `attempt`, which sends the request
 * again.
 */
import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MemberRuntimeStatus, Team } from '../../../../common/records/team.ts';
import { revalidateAcpConfigOptions } from '../../../features/agent-options/use-acp-config-options.ts';
import { onTeamEvent, stopTogether } from '../../../state/teams/team-events.ts';
import type { TeamWarmupPhase } from '../model/availability.ts';

/**
 * Keyed by `slot_id`. A member without an entry has reported nothing since the mount or the last
 * reconnection.
 */
export type RuntimeReports = Readonly<Record<string, { status: MemberRuntimeStatus; error?: string }>>;
export type TeamWarmup = ReturnType<typeof useTeamSessionWarmup>;

/**
 * `stopped` has no phase here, and the listener below leaves the phase as it is.
 */
const PHASES = { starting: 'warming', ready: 'ready', failed: 'error' } as const;

/** Starts the team's agents, and follows how each of them is. */
export function useTeamSessionWarmup({ id: team_id, assistants }: Team) {
  // Nobody waits for a team that runs, also when one of its members is tried again.
  const [phase, setPhase] = useState<TeamWarmupPhase>(() =>
    assistants.every(({ status }) => status === 'dormant' || status === 'pending') ? 'warming' : 'ready',
  );
  const [error, setError] = useState<unknown>();
  const [isRetrying, setRetrying] = useState(false);
  const [runtimeStatus, setRuntimeStatus] = useState<RuntimeReports>({});
  const [attempt, setAttempt] = useState(0);

  useEffect(
    () =>
      stopTogether([
        onTeamEvent(
          team_id,
          ipcBridge.team.agentRuntimeStatusChanged,
          ({ slot_id, conversation_id, status, error }) => {
            // The whole entry is replaced, so an old error goes when the next status brings none.
            setRuntimeStatus((reports) => ({ ...reports, [slot_id]: { status, error } }));
            if (status === 'ready') void revalidateAcpConfigOptions(conversation_id);
          },
        ),
        onTeamEvent(team_id, ipcBridge.team.sessionStatusChanged, ({ status }) => {
          if (status !== 'stopped') setPhase(PHASES[status]);
        }),
        // The backend may be a new one. The report that ends a start must not be waited for in vain.
        ipcBridge.realtime.reconnected.on(() => {
          setRuntimeStatus({});
          setAttempt((count) => count + 1);
        }),
      ]),
    [team_id],
  );

  useEffect(() => {
    // Each run of the effect has its own flag. When attempt 2 starts, the cleanup of attempt 1
    // lowers it, and a late answer to attempt 1 changes nothing.
    let isCurrent = true;
    function settle(next: TeamWarmupPhase, cause?: unknown): void {
      if (!isCurrent) return;
      setPhase(next);
      // Success passes no cause, which clears the error of an earlier attempt.
      setError(cause);
      setRetrying(false);
    }
    ipcBridge.team.ensureSession.invoke({ team_id }).then(
      () => settle('ready'),
      (cause: unknown) => settle('error', cause),
    );
    return () => {
      isCurrent = false;
    };
  }, [team_id, attempt]);

  function retry(): void {
    // The phase stays as it was until an answer or an event comes. `settle` alone lowers this
    // flag.
    setRetrying(true);
    setAttempt((count) => count + 1);
  }

  return { phase, runtimeStatus, error, isRetrying, retry };
}
