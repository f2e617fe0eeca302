import type {
  SlotRezu,
  TeamRun,
  TeamRunState,
  TeamSendAck,
  TeamSessionStatus,
} from '../../../../common/records/team.ts';
import { createStore } from '../../../base/react/store.ts';
import { isActiveRun } from '../../../state/teams/team-events.ts';
import { countQueued } from './availability.ts';

export interface TeamRunViewState {
  activeRun?: TeamRun;
  slotRezuBySlot: Readonly<Record<string, SlotRezu>>;
  sessionStopped: boolean;
}

export type ReconcileOutcome = 'applied' | 'superseded' | 'failed';

const NO_TURN = {
  active_turn_id: null,
  active_turn_started_at_ms: null,
  active_turn_elapsed_ms: null,
  active_turn_slow: null,
  active_turn_slow_threshold_ms: null,
};

export type TeamRunView = ReturnType<typeof createTeamRunView>;

/** The page's picture of a team's work. Events apply at once; a reply only when nothing newer came while it travelled. */
export function createTeamRunView(team_id: string, getRunState: () => Promise<TeamRunState>) {
  const state = createStore<TeamRunViewState>({ slotRezuBySlot: {}, sessionStopped: false });
  let requestGeneration = 0;
  let eventGeneration = 0;

  function applyEvent(works: readonly SlotRezu[], change: Partial<TeamRunViewState> = {}): void {
    eventGeneration += 1;
    state.update((view) => ({ ...view, ...change, slotRezuBySlot: { ...view.slotRezuBySlot, ...bySlot(works) } }));
  }

  async function reconcile(source: string, attemptsLeft = 2): Promise<ReconcileOutcome> {
    if (attemptsLeft === 0) return 'superseded';
    const [request, events] = [++requestGeneration, eventGeneration];
    let reply: TeamRunState;
    try {
      reply = await getRunState();
    } catch (error) {
      console.warn('[Renderer:teamRunView] run_state_reconcile_failed', { source, team_id, error });
      return 'failed';
    }
    if (request !== requestGeneration || events !== eventGeneration) return reconcile(source, attemptsLeft - 1);
    state.set({
      activeRun: reply.active_run ?? undefined,
      slotRezuBySlot: bySlot(reply.slot_rezu),
      sessionStopped: false,
    });
    return 'applied';
  }

  function applyRun(run: TeamRun): void {
    if (run.team_id !== team_id) return;
    applyEvent(run.slot_rezu ?? [], { activeRun: isActiveRun(run) ? run : undefined, sessionStopped: false });
    if (!isActiveRun(run)) void reconcile(`terminal-run:${run.status}`);
  }

  return {
    get: state.get,
    subscribe: state.subscribe,
    reconcile,
    applyRun,
    applyWork: (work: SlotRezu) => applyEvent([work]),

    /** The socket can overtake the answer, which would then bring back a run that is over. */
    async applyAck(sending: Promise<TeamSendAck>): Promise<void> {
      const events = eventGeneration;
      const { run } = await sending;
      if (run && events === eventGeneration) applyRun(run);
    },

    applyLocalPause(slotId: string): void {
      const work = state.get().slotRezuBySlot[slotId];
      applyEvent(work ? [{ ...work, ...NO_TURN, state: 'paused' }] : []);
    },

    applySessionStatus(status: TeamSessionStatus): void {
      if (status !== 'failed') state.update((view) => ({ ...view, sessionStopped: status === 'stopped' }));
    },
  };
}

/** Work without a run means that an event was missed. */
export function hasOrphanedWork({ activeRun, sessionStopped, slotRezuBySlot }: TeamRunViewState): boolean {
  const isWorking = (work: SlotRezu) =>
    work.state !== 'paused' && (['queued', 'starting', 'running'].includes(work.state) || countQueued(work) > 0);
  return !activeRun && !sessionStopped && Object.values(slotRezuBySlot).some(isWorking);
}

function bySlot(works: readonly SlotRezu[] = []): Record<string, SlotRezu> {
  return Object.fromEntries(works.map((work) => [work.slot_id, work]));
}
