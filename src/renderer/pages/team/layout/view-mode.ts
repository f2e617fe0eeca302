/*
 * Keeps the chosen view mode of each team in local storage, under a key that ends with the team's
 * id. The stored value is read by the state initializer, once per mount.
 */
import { useState } from 'react';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { TEAM_STORAGE_PREFIXES } from '../../../state/teams/storage.ts';

export type TeamViewMode = 'parallel' | 'single' | 'board';

export function useTeamViewMode(teamId: string) {
  const key = TEAM_STORAGE_PREFIXES.viewMode + teamId;
  const [mode, setMode] = useState<TeamViewMode>(() => {
    const stored = readStored(key);
    // The board was once called "flow".
    if (stored === 'board' || stored === 'flow') return 'board';
    // Anything unknown, and nothing stored at all, becomes parallel.
    return stored === 'single' ? stored : 'parallel';
  });

  function chooseMode(next: TeamViewMode): void {
    setMode(next);
    writeStored(key, next);
  }
  return [mode, chooseMode] as const;
}
