import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isActiveRun, onRunChanged, stopTogether } from '../../../state/teams/team-events.ts';

export function useIsTeamRunning(team_id: string): boolean {
  const [isRunning, setRunning] = useState(false);

  useEffect(() => {
    // A team has one run at a time, so an event says all: a reply that was under way meanwhile is older.
    let generation = 0;
    function read(): void {
      const asked = ++generation;
      ipcBridge.team.getRunState.invoke({ team_id }).then(
        ({ active_run }) => asked === generation && setRunning(active_run !== null && isActiveRun(active_run)),
        // The mark stays as it is until the next event.
        () => {},
      );
    }
    read();
    return stopTogether([
      ipcBridge.realtime.reconnected.on(read),
      onRunChanged((run) => {
        if (run.team_id !== team_id) return;
        generation += 1;
        setRunning(isActiveRun(run));
      }),
    ]);
  }, [team_id]);

  return isRunning;
}
