/*
 * Checks the pure rules of team progress by feeding events to a single member and comparing a log
 * of what follows. The play helper stands in for the ledger and the conversation: it keeps the
 * progress, answers each begun turn as opened, and logs turns, other steps and run endings in
 * order. The later tests reuse it to reach a state, then look at the bound on automatic turns, the
 * restore after a kill, and the reports.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QueueEntry } from '../../data/teams/store.ts';
import {
  AUTOMATIC_TURN_LIMIT,
  advance,
  type Progress,
  restoreProgress,
  type TeamEvent,
  toStoredWork,
} from './progress.ts';
import { describeStatus, describeWork } from './reports.ts';

const slotId = 'a';
const mail = (mailId: string, kind: QueueEntry['kind'] = 'user'): TeamEvent => ({
  type: 'mail',
  slotId,
  entry: { mailId, kind },
});
const end: TeamEvent = { type: 'turnEnded', slotId };
const pause: TeamEvent = { type: 'pause', slotId };
const release: TeamEvent = { type: 'releaseHeld', slotId };
const drop: TeamEvent = { type: 'dropHeld', slotId };
/**
 * The turn id matches the one that play opens. With another id the turn would count as foreign and
 * hold no entries, and its mail would stay in the queue.
 */
const start: TeamEvent = { type: 'turnStarted', slotId, turnId: 'turn', atMs: 1 };
const runtime = (status: 'ready' | 'dormant' | 'failed'): TeamEvent => ({ type: 'runtime', slotId, status });
/**
 * Shared by the tests, which works because advance builds new objects and leaves its input
 * unchanged.
 */
const READY: Progress = { session: 'ready', slots: [{ id: slotId, queue: [], runtime: 'ready' }] };

/** The conversation takes each message at once, as it does when nothing fails. */
function play(events: TeamEvent[], from = READY) {
  let progress = from;
  const log: string[] = [];
  function feed(event: TeamEvent): void {
    const next = advance(progress, [event], 'run');
    progress = next.progress;
    // Logged before the steps of the same advance, so an ending stands ahead of whatever that
    // advance starts.
    if (next.endedRun) log.push(next.endedRun.status);
    for (const step of next.steps) {
      if (step.type !== 'beginTurn') log.push(step.type);
      else {
        // Mail read in one turn is joined, as in m+n; an entry without a mail id, such as resume,
        // shows its kind.
        log.push(step.entries.map(({ mailId, kind }) => mailId || kind).join('+'));
        // Hands back the very entries of the step, since the start of the turn removes them from
        // the queue by object identity.
        feed({ type: 'turnOpened', slotId, turnId: 'turn', entries: step.entries });
      }
    }
  }
  events.forEach(feed);
  return { log, progress };
}

// Each row holds a name, the events and the expected log; a row whose last turn never ends has no
// closing status. For r+3 then 2: the stop leaves 2 and r held, mail 3 opens a turn that takes the
// held report along, the release frees only 2, and the start removes r and 3, so 2 is next.
for (const [name, events, expected] of [
  ['a message gets a turn, and the run ends with it', [mail('1'), start, end], ['1', 'completed']],
  [
    'the user goes first, one message a turn; the mail of teammates is read together',
    [mail('1'), start, mail('m', 'member'), mail('2'), mail('n', 'member'), mail('3'), end, start, end, start, end],
    ['1', '2', '3', 'm+n'],
  ],
  [
    'an interruption ends the turn, comes next and keeps the queue',
    [mail('1'), start, mail('2'), mail('!', 'urgent'), end, start, end],
    ['1', 'cancelTurn', '!', '2'],
  ],
  [
    'a run with only paused work is cancelled',
    [mail('1'), start, mail('2'), pause, end],
    ['1', 'cancelTurn', 'cancelled'],
  ],
  [
    'a stop ends with its run: what came before stays held, and what comes after runs',
    [mail('1'), start, mail('2'), pause, mail('m', 'member'), end, mail('n', 'member'), start, end, mail('3')],
    ['1', 'cancelTurn', 'cancelled', 'n', 'completed', '3'],
  ],
  [
    'what teammates report while the leader is stopped wakes nobody, and goes along with the next message',
    [mail('1'), start, mail('2'), mail('r', 'report'), pause, mail('s', 'report'), end, drop, mail('3'), start, end],
    ['1', 'cancelTurn', 'cancelled', 'r+s+3', 'completed'],
  ],
  [
    'what a stop has held back goes on at the word of the user',
    [mail('1'), start, mail('2'), pause, end, mail('3'), start, end, release, start, end],
    ['1', 'cancelTurn', 'cancelled', '3', 'completed', '2', 'completed'],
  ],
  [
    'what is just being handed over is given once, also when the rest is let go on in that moment',
    [mail('1'), start, mail('2'), mail('r', 'report'), pause, end, mail('3'), release, start, end, start, end],
    ['1', 'cancelTurn', 'cancelled', 'r+3', '2', 'completed'],
  ],
  [
    'what a stop has held back can be dropped',
    [mail('1'), start, mail('2'), pause, end, drop, release],
    ['1', 'cancelTurn', 'cancelled'],
  ],
  [
    'when all is being stopped, a late word of a teammate starts nobody',
    [mail('1'), start, { type: 'cancelRun' }, mail('m', 'member'), end, mail('2')],
    ['1', 'cancelTurn', 'cancelled', '2'],
  ],
  [
    'a turn that is stopped before the agent has it does not run either',
    [mail('1'), pause, start, end, mail('2')],
    ['1', 'cancelTurn', 'cancelled', '2'],
  ],
  ['a dormant member is woken first', [runtime('dormant'), mail('1'), runtime('ready')], ['wake', '1']],
  [
    'a member that cannot start fails the run, and gets its mail once it runs',
    [runtime('dormant'), mail('1'), runtime('failed'), runtime('ready')],
    ['wake', 'failed', '1'],
  ],
  [
    'a member that could not start is tried again with the next message',
    [runtime('dormant'), mail('1'), runtime('failed'), mail('m', 'member'), runtime('ready'), start, end],
    ['wake', 'failed', 'wake', '1', 'm'],
  ],
  ['mail waits for a turn that somebody else began', [start, mail('1'), end], ['1']],
] satisfies [string, TeamEvent[], string[]][]) {
  test(name, () => assert.deepEqual(play(events).log, expected));
}

test('turns without the user end at a bound, and the next word of the user lifts it', () => {
  // The first mail begins turn 1 and each round's end begins one more, so round 99 begins turn
  // 100. The end of round 100 finds the count at the limit, pauses the member and fails the run.
  const rounds = Array.from({ length: AUTOMATIC_TURN_LIMIT }, () => [start, mail('m', 'member'), end]).flat();
  const { log, progress } = play([mail('m', 'member'), ...rounds]);
  assert.deepEqual(log.slice(AUTOMATIC_TURN_LIMIT - 1), ['m', 'failed']);
  // The mail left at the bound was never marked as held, so once the user's message lifts the
  // pause it follows in a turn of its own.
  assert.deepEqual(play([mail('1'), start, end], progress).log, ['1', 'm']);
});

test('after a kill, mail that a turn had taken is not given again and mail that it had not yet taken is', () => {
  const revive = ({ run, slots }: Progress) =>
    play(
      [{ type: 'session', status: 'starting' }, runtime('ready'), start, end],
      restoreProgress(run, slots.map(toStoredWork)),
    );
  // Message 1 had started and so had left the queue, which is why a resume entry takes its place.
  // In the next case its turn was opened but not started, so 1 is still queued and is given again.
  assert.deepEqual(revive(play([mail('1'), start, mail('2')]).progress).log, ['wake', 'resume', '2']);
  assert.deepEqual(revive(play([mail('1'), mail('2')]).progress).log, ['wake', '1', '2']);
});

test('work that is held up is reported as paused, so that no window polls for it', () => {
  // The failed start ends the run, yet message 1 stays in the queue and is the one counted below.
  const { progress } = play([runtime('dormant'), mail('1'), runtime('failed')]);
  assert.partialDeepStrictEqual(
    progress.slots.map((slot) => describeWork(progress, slot)),
    [{ state: 'paused', blocked_reason: 'runtime_failed', queued_foreground_count: 1 }],
  );
});

test('a member that failed is reported so until its next turn, also when its agent ended with that turn', () => {
  // The agent goes dormant before its turn ends, and the failure must outlast that.
  const failed: TeamEvent[] = [mail('1'), start, runtime('dormant'), { ...end, hasFailed: true }];
  const statusAfter = (events: TeamEvent[]) => play(events).progress.slots.map(describeStatus);
  assert.deepEqual(statusAfter(failed), ['error']);
  // Only the end of a later turn without failure clears the mark; stopping the session clears it
  // too.
  assert.deepEqual(statusAfter([...failed, mail('2'), runtime('ready'), start, end]), ['idle']);
  assert.deepEqual(statusAfter([...failed, { type: 'session', status: 'stopped' }]), ['dormant']);
});
