import { setTimeout as delay } from 'node:timers/promises';
import { ApiError } from '../../base/errors.ts';
import type { StoredSlot } from '../../data/teams/store.ts';
import type { Ledger, Letter } from './ledger.ts';
import type { TeamParts } from './parts.ts';
import { listOpen } from './progress.ts';

/** Nobody may be there to try again, and most short failures are over by then. */
const SECOND_TRY_AFTER_MS = 2_000;

/** The agents of one team: started together as its session, woken one by one, and parked. */
export function createRuntimes(
  { broadcast, sessions, store }: Pick<TeamParts, 'broadcast' | 'sessions' | 'store'>,
  team_id: string,
  ledger: Ledger,
  isClosed: () => boolean,
) {
  const starts = new Map<string, Promise<void>>();
  let sessionStart: Promise<void> | undefined;
  let sessionStop: Promise<unknown> | undefined;

  /** Resolves when the member runs or has failed to start; its runtime then says which. */
  function wake(slot: StoredSlot, start: (conversationId: string) => Promise<unknown> = sessions.ensure) {
    const slotId = slot.slot_id;
    const underWay = starts.get(slotId);
    if (underWay) return underWay;
    const starting: Promise<void> = start(slot.conversation_id)
      .catch(async (error: unknown) => {
        if (!hasMail(slotId)) throw error;
        await delay(SECOND_TRY_AFTER_MS, undefined, { ref: false });
        if (isClosed() || starts.get(slotId) !== starting) throw error;
        return start(slot.conversation_id);
      })
      .then(
        () => settle(undefined),
        (error: unknown) => settle(error instanceof Error ? error.message : String(error)),
      );
    starts.set(slotId, starting);
    ledger.note(() => ledger.record({ type: 'runtime', slotId, status: 'pending' }));
    return starting;

    function settle(error: string | undefined): void {
      if (isClosed() || starts.get(slotId) !== starting) return;
      starts.delete(slotId);
      if (error === undefined) ledger.note(() => ledger.record({ type: 'runtime', slotId, status: 'ready' }));
      else fail(slot, error);
    }
  }

  function hasMail(slotId: string): boolean {
    const slot = ledger.findSlot(slotId);
    return slot !== undefined && listOpen(slot).length > 0;
  }

  /** The leader must hear of it when work is left lying, or it would wait for ever. */
  function fail(slot: StoredSlot, error: string): void {
    ledger.note(() => noteFailure(slot, error));
  }

  function noteFailure({ slot_id: slotId, role }: StoredSlot, error: string): void {
    const leader = store.listSlots(team_id).find((slot) => slot.role === 'lead');
    const letters: Letter[] = [];
    if (leader && role !== 'lead' && hasMail(slotId)) {
      const content = `I could not be started, so my mail waits. The next message to me tries again. ${error}`;
      letters.push({ from_agent_id: slotId, to_agent_id: leader.slot_id, msg_type: 'idle_notification', content });
    }
    ledger.commit({ events: [{ type: 'runtime', slotId, status: 'failed', error }], letters });
  }

  async function park({ slot_id: slotId, conversation_id }: StoredSlot): Promise<void> {
    starts.delete(slotId);
    await sessions.park(conversation_id);
  }

  /** One start for all callers. Members that failed are tried again, while the others work on. */
  async function ensureSession(): Promise<void> {
    if (sessionStop) await sessionStop;
    if (ledger.get().session === 'ready') return;
    sessionStart ??= startSession().finally(() => {
      sessionStart = undefined;
    });
    return sessionStart;
  }

  async function startSession(): Promise<void> {
    if (ledger.get().session === 'stopped') ledger.record({ type: 'session', status: 'starting' });
    const asleep = store.listSlots(team_id).filter(({ slot_id }) => ledger.findSlot(slot_id)?.runtime !== 'ready');
    await Promise.all(asleep.map((slot) => wake(slot)));
    if (isClosed() || ledger.get().session === 'stopped') {
      throw new ApiError('TEAM_SESSION_STOPPED', 'The team session was stopped while it started');
    }
    ledger.record({ type: 'session', status: 'ready' });
    const failed = ledger.get().slots.find(({ runtime }) => runtime === 'failed');
    if (failed) throw new ApiError('TEAM_MEMBER_RUNTIME_FAILED', failed.runtimeError ?? 'A member failed to start');
    broadcast('team.sessionChanged', { team_id });
  }

  /** For work that waits in a queue anyway. */
  function startInBackground(): void {
    if (ledger.get().session !== 'stopped') return;
    ensureSession().catch((error: unknown) => console.warn('[teams] A team did not start:', error));
  }

  async function stopSession(): Promise<void> {
    ledger.record({ type: 'session', status: 'stopped' });
    sessionStop ??= Promise.allSettled([...store.listSlots(team_id).map(park), sessionStart]).finally(() => {
      sessionStop = undefined;
    });
    await sessionStop;
  }

  return {
    wake,
    fail,
    park,
    ensureSession,
    startInBackground,
    stopSession,
    awaitStart: (id: string) => starts.get(id),
    awaitStop: () => sessionStop,
  };
}
