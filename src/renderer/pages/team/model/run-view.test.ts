import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { t } from '../../../../../test/support/english.ts';
import type { SlotRezu, TeamRun, TeamRunState } from '../../../../common/records/team.ts';
import { deriveMemberAvailability } from './availability.ts';
import { createTeamRunView, hasOrphanedWork } from './run-view.ts';
import { describeComposer } from './work-status.ts';

const work = (fields: Partial<SlotRezu>): SlotRezu => ({
  slot_id: 'a',
  state: 'idle',
  active_turn_id: null,
  active_turn_started_at_ms: null,
  active_turn_elapsed_ms: null,
  active_turn_slow: null,
  active_turn_slow_threshold_ms: null,
  ...fields,
});
const run = (status: TeamRun['status']): TeamRun => ({ team_id: 'team', team_run_id: 'run', status });

function openView() {
  const replies: ((state: TeamRunState) => void)[] = [];
  const view = createTeamRunView('team', () => new Promise((resolve) => replies.push(resolve)));
  async function reply(state: string): Promise<void> {
    replies.shift()?.({ active_run: null, slot_rezu: [work({ state })] });
    await settled();
  }
  return { view, reply };
}

test('a reply that an event has overtaken is asked for once more, and then dropped', async () => {
  const { view, reply } = openView();
  const outcome = view.reconcile('load');
  for (const state of ['starting', 'running']) {
    view.applyWork(work({ state }));
    await reply('idle');
  }
  assert.equal(await outcome, 'superseded');
  assert.equal(view.get().slotRezuBySlot.a?.state, 'running');
  assert.equal(hasOrphanedWork(view.get()), true);

  void view.reconcile('orphaned-slot-work');
  await reply('paused');
  assert.equal(hasOrphanedWork(view.get()), false);
});

test('the answer to a send does not bring back a run that has ended meanwhile', async () => {
  const { view } = openView();
  const sending = view.applyAck(Promise.resolve({ run: run('accepted') }));
  view.applyRun(run('completed'));
  await sending;
  assert.equal(view.get().activeRun, undefined);
});

for (const [fields, sessionStopped, availability, loading, canSendMessage, statusText] of [
  [{}, false, 'ready', false, true, undefined],
  [{ state: 'running', active_turn_id: 'turn' }, false, 'busy', true, true, undefined],
  [{ state: 'running', queued_background_count: 2 }, false, 'busy', true, true, 'Processing… 2 queued'],
  [
    { state: 'paused', queued_foreground_count: 2, held_count: 2 },
    false,
    'ready',
    false,
    true,
    'Messages held back: 2',
  ],
  [{ blocked_reason: 'runtime_starting' }, false, 'initializing', false, true, 'Waiting for this assistant to start…'],
  [{ blocked_reason: 'runtime_failed' }, false, 'failed', false, false, 'This assistant failed to start.'],
  [{ blocked_reason: 'runtime_failed' }, true, 'session_stopped', false, true, 'The team session has stopped.'],
] as const) {
  test(`a member with ${JSON.stringify(fields)} is ${availability}`, () => {
    assert.equal(
      deriveMemberAvailability({ work: work(fields), sessionStopped, isWarming: false, fallback: 'busy' }),
      availability,
    );
    assert.deepEqual(describeComposer(work(fields), sessionStopped, t), { loading, canSendMessage, statusText });
  });
}
