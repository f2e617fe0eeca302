import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { TeamRun } from '../../../common/records/team.ts';

interface Emitter<Event> {
  on(listener: (event: Event) => void): () => void;
}

export function isActiveRun({ status }: Pick<TeamRun, 'status'>): boolean {
  return status === 'accepted' || status === 'running' || status === 'cancelling';
}

/** The status in the run counts, not the name of the event. */
export function onRunChanged(listener: (run: TeamRun) => void): () => void {
  const { runAccepted, runStarted, runUpdated, runCompleted, runCancelled, runFailed } = ipcBridge.team;
  const emitters = [runAccepted, runStarted, runUpdated, runCompleted, runCancelled, runFailed];
  return stopTogether(emitters.map((emitter) => emitter.on(listener)));
}

/** Drops the events of other teams. */
export function onTeamEvent<Event extends { team_id: string }>(
  teamId: string,
  emitter: Emitter<Event>,
  listener: (event: Event) => unknown,
): () => void {
  return emitter.on((event) => void (event.team_id === teamId && listener(event)));
}

export function stopTogether(subscriptions: readonly (() => void)[]): () => void {
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
