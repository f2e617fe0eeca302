import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MemberRuntimeStatus } from '../../../../common/records/team.ts';
import { revalidateAcpConfigOptions } from '../../../features/agent-options/use-acp-config-options.ts';
import { onTeamEvent, stopTogether } from '../../../state/teams/team-events.ts';
import type { TeamWarmupPhase } from '../model/availability.ts';

export type RuntimeReports = Readonly<Record<string, { status: MemberRuntimeStatus; error?: string }>>;
export type TeamWarmup = ReturnType<typeof useTeamSessionWarmup>;

const PHASES = { starting: 'warming', ready: 'ready', failed: 'error' } as const;

/** Starts the team's agents, and follows how each of them is. */
export function useTeamSessionWarmup(team_id: string) {
  const [phase, setPhase] = useState<TeamWarmupPhase>('warming');
  const [runtimeStatus, setRuntimeStatus] = useState<RuntimeReports>({});
  const [attempt, setAttempt] = useState(0);

  useEffect(
    () =>
      stopTogether([
        onTeamEvent(
          team_id,
          ipcBridge.team.agentRuntimeStatusChanged,
          ({ slot_id, conversation_id, status, error }) => {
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
    let isCurrent = true;
    ipcBridge.team.ensureSession.invoke({ team_id }).then(
      () => isCurrent && setPhase('ready'),
      () => isCurrent && setPhase('error'),
    );
    return () => {
      isCurrent = false;
    };
  }, [team_id, attempt]);

  function retry(): void {
    setPhase('warming');
    setAttempt((count) => count + 1);
  }

  return { phase, runtimeStatus, retry };
}
