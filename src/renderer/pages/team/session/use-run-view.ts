/*
 * Keeps one run view in step with the backend for as long as the component is mounted. Events that
 * carry the new data are applied to the view at once. Those that only tell that something has
 * changed make it ask for the whole state again through `reconcile`, and so does a poll while the
 * view holds orphaned work.
 */
import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { normalizeTeamAgentStatus } from '../../../../common/api/team-mappers.ts';
import { onRunChanged, onTeamEvent, stopTogether } from '../../../state/teams/team-events.ts';
import { createTeamRunView, hasOrphanedWork, type TeamRunView } from '../model/run-view.ts';

const AGENT_STATUS_RECONCILE_DEBOUNCE_MS = 250;
const ORPHANED_SLOT_REZU_POLL_MS = 500;
const RECONCILING_EVENTS = ['listChanged', 'sessionChanged', 'agentSpawned', 'agentRemoved', 'agentRenamed'] as const;

/** A store, so that each pane redraws only for its own member. It serves one team for its whole life. */
export function useTeamRunView(team_id: string): TeamRunView {
  // The view is made at the first render and keeps that `team_id`, so another team needs a fresh
  // mount.
  const [view] = useState(() => createTeamRunView(team_id, () => ipcBridge.team.getRunState.invoke({ team_id })));
  useEffect(() => stopTogether([followEvents(team_id, view), pollOrphanedWork(view)]), [team_id, view]);
  return view;
}

function followEvents(id: string, view: TeamRunView): () => void {
  const { team, realtime } = ipcBridge;
  let timer: ReturnType<typeof setTimeout> | undefined;
  void view.reconcile('load');
  return stopTogether([
    () => clearTimeout(timer),
    onRunChanged(view.applyRun),
    onTeamEvent(id, team.slotRezuChanged, ({ slot_rezu }) => view.applyWork(slot_rezu)),
    onTeamEvent(id, team.sessionStatusChanged, ({ status }) => view.applySessionStatus(status)),
    onTeamEvent(id, team.agentStatusChanged, (event) => {
      // Agents at work cause no reload. Other statuses restart the timer: one at 0 ms and one at
      // 100 ms give a single reload at 350 ms, named after the later status.
      const status = normalizeTeamAgentStatus(event.status);
      if (status === 'active' || status === 'pending') return;
      clearTimeout(timer);
      timer = setTimeout(() => view.reconcile(`team.agentStatusChanged:${status}`), AGENT_STATUS_RECONCILE_DEBOUNCE_MS);
    }),
    ...RECONCILING_EVENTS.map((name) =>
      onTeamEvent<{ team_id: string }>(id, team[name], () => view.reconcile(`team.${name}`)),
    ),
    realtime.reconnected.on(() => void view.reconcile('realtime.reconnected')),
  ]);
}

function pollOrphanedWork(view: TeamRunView): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isPolling = true;

  function wait(): void {
    clearTimeout(timer);
    // A reload may still be under way at unmount. Without `isPolling` its `then` would arm a new
    // timer after the cleanup.
    if (!isPolling || !hasOrphanedWork(view.get())) return;
    // `wait` runs again after the answer, so the poll doesn't depend on the view telling its
    // subscribers.
    timer = setTimeout(() => view.reconcile('orphaned-slot-work').then(wait), ORPHANED_SLOT_REZU_POLL_MS);
  }

  const unsubscribe = view.subscribe(wait);
  return () => {
    isPolling = false;
    clearTimeout(timer);
    unsubscribe();
  };
}
