/*
 * Exercises scheduled tasks against one running backend with a scripted agent. Each scheduler from
 * startOnTestClock works on that backend's services, but on a clock that the test moves by hand.
 * Agents still answer in real time, so a test first moves the clock and then waits for the run's
 * end to arrive on the shared socket. Tasks left in the shared data folder would leak into the
 * next test, so the cleanup removes them. The start time lies ten seconds past a minute, which
 * puts the next whole minutes 50, 110 and 170 seconds ahead; the expected times below are built on
 * these offsets.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { createBackendClient } from '../../test/support/backend-client.ts';
import { createChat } from '../../test/support/chat.ts';
import { createConversation } from '../../test/support/conversations.ts';
import { registerScriptedAgent } from '../../test/support/scripted-conversation.ts';
import { createTeam, driveTeam } from '../../test/support/teams.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { HOST_SECRET_VARIABLE } from '../common/backend-protocol.ts';
import type { CronJob } from '../common/records/cron.ts';
import { startBackend } from './app.ts';
import { readOptions } from './base/process/options.ts';
import type { Clock } from './drivers/schedules/alarm.ts';
import { findNextRun } from './drivers/schedules/next-run.ts';
import type { JobDraft } from './drivers/schedules/schemas.ts';
import { startSchedules } from './drivers/schedules/start.ts';
import { createScheduleStore } from './drivers/schedules/store.ts';
import { readReply } from './running/sessions/driven-turn.ts';

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
// Far enough ahead for the backend's own scheduler, on the real clock, to leave these tasks alone.
const NOON = Date.parse('2090-06-01T12:00:10Z');

const folder = createTemporaryFolder();
/**
 * Port 0 lets the system pick a free port, which the client then reads from backend.port.
 */
const backend = await startBackend(
  readOptions(['--port', '0', '--data-dir', folder.path], { [HOST_SECRET_VARIABLE]: 's' }),
);
// The folder goes only after the backend has stopped, and also when stopping fails.
after(() => backend.stop().finally(folder.remove));
const { artifacts, assistants, conversations, messages, sessions } = backend.services;
const client = createBackendClient(backend.port, 's');
const socket = await client.openSocket();
const { assistant } = await registerScriptedAgent(client);

const cron = (expr: string, tz = 'UTC') => ({ kind: 'cron', expr, tz, description: '' }) as const;
/**
 * Fields given by a test win, even when they are undefined: `agent_config: undefined` takes the
 * default assistant out of the draft.
 */
const draftOf = (fields: Partial<JobDraft>): JobDraft => ({
  name: 'Report',
  prompt: 'say done',
  schedule: cron('*/1 * * * *'),
  execution_mode: 'new_conversation',
  agent_config: { assistant_id: assistant.id },
  ...fields,
});

/** A scheduler on a clock that moves only when it is told to. */
async function startOnTestClock(t: TestContext, nowMs = NOON) {
  // There is one slot, so a newly set timer replaces the one before it. The due time is kept as an
  // absolute time on the test clock.
  let timer: { ring(): unknown; dueMs: number } | undefined;
  const clock: Clock = {
    now: () => nowMs,
    setTimer(ring, delayMs) {
      timer = { ring, dueMs: nowMs + delayMs };
      return () => (timer = undefined);
    },
  };
  const driver = startSchedules(backend.services, clock);
  const service = await driver.load();
  // A test may have stopped its scheduler already, so stop can run twice here. The list comes from
  // the backend and holds the tasks of the whole shared database, not just those made through this
  // scheduler.
  t.after(async () => {
    driver.stop();
    for (const { id } of await client.call<CronJob[]>('GET', '/api/cron/jobs')) await service.remove(id);
  });

  // Moves time forward as an awake machine would: it jumps from one due timer to the next, rings
  // each at its own time, and ends exactly at the target. A ring may set the next timer, which the
  // loop then picks up, so three minutes of a task that is due each minute ring for each of them
  // in order.
  async function pass(ms: number): Promise<void> {
    const endMs = nowMs + ms;
    while (timer && timer.dueMs <= endMs) {
      const { ring, dueMs } = timer;
      // The slot is emptied before the ring, since the ring may fill it again; clearing it
      // afterwards would lose the new timer. After a sleep the due time lies in the past, and the
      // maximum keeps the clock from running backwards to it.
      [timer, nowMs] = [undefined, Math.max(nowMs, dueMs)];
      await ring();
    }
    nowMs = endMs;
  }
  // Time goes by without a ring, as in a suspended machine. An overdue timer stays in its slot
  // until the next pass, and `pass(0)` is enough to ring it.
  function sleep(ms: number): void {
    nowMs += ms;
  }
  // Changes the time of day without letting time go by. The pending timer is shifted by the same
  // amount, so a timer with 110 seconds left still has 110 seconds left, however far the clock
  // jumps.
  function setClock(ms: number): void {
    if (timer) timer.dueMs += ms - nowMs;
    nowMs = ms;
  }
  return { ...driver, ...service, pass, sleep, setClock };
}

/**
 * The count covers all ends of this task since the socket was opened, not those since the call. A
 * test that waits for its second run has to ask for 2, or it returns at once on the first.
 */
function waitForEnds(id: string, count = 1) {
  const countEnds = () =>
    socket.received<{ job_id: string }>('cron.job-executed').filter((end) => end.job_id === id).length;
  return waitFor('the end of the run', () => countEnds() >= count);
}

/** A task whose first run waits, since its conversation is at work. */
async function startBehindTurn(t: TestContext) {
  // The order matters: the user's message goes out before send is mocked, so it isn't counted, and
  // the conversation is busy by the time the task falls due at 12:01:00. The mock only counts, and
  // calls still reach the real method. The clock is left at 12:01:10.
  const schedules = await startOnTestClock(t);
  const home = await createConversation(client, { assistant: { id: assistant.id } });
  const { id } = await schedules.create(draftOf({ conversation_id: home.id, execution_mode: 'existing' }));
  await sessions.send(home.id, { content: 'wait' });
  const send = t.mock.method(sessions, 'send');
  await schedules.pass(MINUTE_MS);
  return { schedules, home, id, send };
}

test('a task runs at its minute, marks its conversation and changes its time of last run once', async (t) => {
  const schedules = await startOnTestClock(t);
  const { id } = await schedules.create(draftOf({ agent_config: { assistant_id: assistant.id, mode: 'yolo' } }));
  // 49 seconds after 12:00:10 it is 12:00:59, one second short of the task's minute. The next pass
  // lands exactly on 12:01:00, so the two together catch a run that is early as well as one that
  // is late.
  await schedules.pass(49_000);
  assert.equal(schedules.get(id).state.last_status, undefined);
  await schedules.pass(1_000);
  await waitForEnds(id);

  const [run] = schedules.listConversations(id);
  assert.ok(run);
  const [asked, answered] = messages.listOfType(run.id, 'text', 10);
  const [trigger] = artifacts.list(run.id);
  assert.equal(run.extra.cron_job_id, id);
  assert.partialDeepStrictEqual(asked?.content, { content: 'say done', cronMeta: { source: 'cron', cron_job_id: id } });
  assert.partialDeepStrictEqual(answered?.content, { content: 'done' });
  // The trigger mark has to be older than the prompt, so that it comes first when the two are
  // ordered by time.
  assert.ok(trigger?.kind === 'cron_trigger' && asked && trigger.created_at < asked.created_at);
  assert.partialDeepStrictEqual(schedules.get(id).state, { last_status: 'ok', next_run_at_ms: NOON + 110_000 });
  // Updates from before the first run have no time of last run and drop out through the empty
  // array. The others must all carry the same value, so a run may not move that time again when it
  // ends.
  const marks = socket
    .received<CronJob>('cron.job-updated')
    .flatMap((job) => (job.id === id && job.state.last_run_at_ms) || []);
  assert.equal(new Set(marks).size, 1);
  // The mode of a task belongs to the task alone, and must not become what the assistant remembers
  // for the user's own conversations.
  assert.notEqual(assistants.get(assistant.id).preferences.last_permission_value, 'yolo');
});

for (const [queue_enabled, expected] of [
  [true, 1],
  [false, 3],
] as const) {
  test(`three minutes of a slow agent make ${expected} conversations with queue protection ${queue_enabled}`, async (t) => {
    const schedules = await startOnTestClock(t);
    const { id } = await schedules.create(draftOf({ prompt: 'wait', queue_enabled }));
    // The prompt 'wait' keeps each agent busy, so the runs due at 12:01, 12:02 and 12:03 would
    // overlap. With queue protection the first one holds off the other two.
    await schedules.pass(3 * MINUTE_MS);
    await waitFor(
      'the runs',
      () =>
        schedules.listConversations(id).filter((run) => sessions.describe(run.id).runtime.is_processing).length >=
        expected,
    );
    // The wait above is content with more runs than expected, so the exact number is checked here.
    assert.equal(schedules.listConversations(id).length, expected);
  });
}

test('a time that passed in sleep, or while the backend was down, is missed and not run late', async (t) => {
  const first = await startOnTestClock(t);
  const { id } = await first.create(draftOf({}));
  // The clock now shows 12:01:05, five seconds past the due time. Even so short a delay counts as
  // missed once the machine has slept.
  first.sleep(55_000);
  first.noteResume();
  await first.pass(0);
  assert.equal(first.get(id).state.last_status, 'missed');
  first.stop();

  // The second scheduler starts at 12:02:05, after the 12:02 run was due with no scheduler at
  // work. It marks that time as missed and plans 12:03:00, which is 170 seconds after NOON.
  const second = await startOnTestClock(t, NOON + 115_000);
  await second.pass(0);
  assert.partialDeepStrictEqual(second.get(id).state, { last_status: 'missed', next_run_at_ms: NOON + 170_000 });
  // This time no resume is reported, so the scheduler has to see from the clock alone that its
  // timer rings an hour late.
  second.sleep(60 * MINUTE_MS);
  await second.pass(0);
  assert.deepEqual(second.listConversations(id), []);
});

test('a clock that is put back neither silences a task nor repeats its last run', async (t) => {
  const schedules = await startOnTestClock(t, NOON + 365 * DAY_MS);
  const { id } = await schedules.create(draftOf({ schedule: cron('2 12 * * *') }));
  // The task was planned for 12:02 a year ahead. With the clock put back by that year, it has to
  // run at 12:02 of the day that the clock shows now, and then plan the day after.
  schedules.setClock(NOON);
  await schedules.pass(2 * MINUTE_MS);
  assert.equal(schedules.get(id).state.next_run_at_ms, NOON + 110_000 + DAY_MS);
  await waitForEnds(id);

  // It is now 06:00:10 on the day whose 12:02 run has already taken place. The plan must stay on
  // tomorrow, or the same run would happen twice.
  schedules.setClock(NOON - DAY_MS / 4);
  await schedules.pass(MINUTE_MS);
  assert.equal(schedules.get(id).state.next_run_at_ms, NOON + 110_000 + DAY_MS);

  // Put right while the application is closed.
  schedules.stop();
  // A year earlier the plan would lie 366 days ahead and the task would be silent until then. It
  // has to come back to 12:02 of the current day, although the last run on record lies in the
  // future.
  const earlier = await startOnTestClock(t, NOON - 365 * DAY_MS);
  earlier.planAlarm();
  await earlier.pass(MINUTE_MS);
  assert.equal(earlier.get(id).state.next_run_at_ms, NOON + 110_000 - 365 * DAY_MS);
});

test("a time that was missed by a clock an hour ahead comes again, and one that has had its run doesn't", async (t) => {
  const yesterday = await startOnTestClock(t, NOON - DAY_MS);
  const { id } = await yesterday.create(draftOf({ schedule: cron('30 12 * * *') }));
  yesterday.stop();
  // The clock shows 12:45:10, so the 12:30 task counts as missed. The hourly one is created at
  // this point and does run, at 12:50, within the ten minutes that follow.
  const schedules = await startOnTestClock(t, NOON + 45 * MINUTE_MS);
  const hourly = await schedules.create(draftOf({ schedule: cron('50 * * * *') }));
  schedules.planAlarm();
  await schedules.pass(10 * MINUTE_MS);
  await waitForEnds(hourly.id);
  assert.equal(schedules.get(id).state.last_status, 'missed');

  // Back at 11:55:10, both 12:30 and 12:50 lie ahead once more. The first never had its run and is
  // planned again; the second had it, so the hourly task skips to 13:50, which is 110 minutes less
  // ten seconds after NOON.
  schedules.setClock(NOON - 5 * MINUTE_MS);
  await schedules.pass(MINUTE_MS);
  assert.equal(schedules.get(id).state.next_run_at_ms, NOON + 30 * MINUTE_MS - 10_000);
  assert.equal(schedules.get(hourly.id).state.next_run_at_ms, NOON + 110 * MINUTE_MS - 10_000);
});

test('a task that runs every five minutes goes on when the clock is put back by two hours', async (t) => {
  const schedules = await startOnTestClock(t);
  const schedule = { kind: 'every', everyMs: 5 * MINUTE_MS, description: '' } as const;
  const { id } = await schedules.create(draftOf({ schedule }));
  await schedules.pass(5 * MINUTE_MS);
  await waitForEnds(id);
  // The next run was planned from the old time and would now be over two hours away. Six minutes
  // are enough for one interval, so a second end shows that the plan followed the clock.
  schedules.setClock(NOON - 120 * MINUTE_MS);
  await schedules.pass(6 * MINUTE_MS);
  await waitForEnds(id, 2);
});

test('a task at 02:30 in Berlin runs once on each day of both changes of summer time', () => {
  const day = new Intl.DateTimeFormat('en', { timeZone: 'Europe/Berlin', day: 'numeric' });
  const schedule = cron('30 2 * * *', 'Europe/Berlin');
  // On 28 March 2027 the clocks in Berlin skip 02:30, and on 31 October they show it twice. Four
  // runs in a row must still fall on four successive days, with none left out and none doubled.
  for (const [start, days] of [
    ['2027-03-26T12:00Z', '27 28 29 30'],
    ['2027-10-29T12:00Z', '30 31 1 2'],
  ] as const) {
    // The next time is planned at the run, or at any later moment by a change or a restart.
    for (const laterMs of [0, 5_000, 40 * MINUTE_MS]) {
      let time = Date.parse(start);
      const runs = Array.from({ length: 4 }, () => {
        // The 40 minutes are the hard case: that long after the first 02:30 of 31 October it is
        // 02:10 again, with the second 02:30 still ahead. It must not count as another run.
        time = findNextRun(schedule, time + laterMs) ?? 0;
        return day.format(time);
      });
      assert.equal(runs.join(' '), days);
    }
  }
  // NOON is already 21:00 in Tokyo, so the next 09:05 there is on 2 June, five minutes past
  // midnight in UTC.
  assert.equal(findNextRun(cron('5 9 * * *', 'Asia/Tokyo'), NOON), Date.parse('2090-06-02T00:05Z'));
});

test("a run waits behind the user's turn, and deleting the task spares the user's conversation", async (t) => {
  const schedules = await startOnTestClock(t);
  const home = await createConversation(client, { assistant: { id: assistant.id } });
  const fields = { conversation_id: home.id, execution_mode: 'existing', agent_config: undefined } as const;
  const { id } = await schedules.create(draftOf(fields));
  await sessions.send(home.id, { content: 'wait' });
  // The call returns while the user's turn is still going on, and says that the run is waiting.
  // The run can only begin after the cancel below.
  assert.deepEqual(await schedules.runNow(id), { conversation_id: home.id, is_waiting: true });
  await sessions.ensure(home.id);
  sessions.cancel(home.id, undefined);
  await waitForEnds(id);
  assert.partialDeepStrictEqual(messages.latest(home.id, 'text')?.content, { content: 'done' });

  await schedules.update(id, { execution_mode: 'new_conversation' });
  // The draft had no agent_config, so the mode comes from the service, which needs a full
  // configuration once the task opens conversations of its own.
  assert.equal(schedules.get(id).metadata.agent_config?.mode, 'yolo');
  const own = await schedules.runNow(id);
  await waitForEnds(id, 2);
  const asking = await schedules.runNow(id);
  await waitForEnds(id, 3);
  // Both runs in new conversations are marked as such. The user's conversation is listed too but
  // marked false, and that difference decides what the removal may delete.
  assert.deepEqual(
    schedules.listConversations(id).map(({ extra }) => extra.is_cron_run),
    [true, true, false],
  );
  // The agent of a run may be told to end the task.
  await schedules.remove(id, asking.conversation_id);
  // Of the two conversations made by the task, the one that asked for the removal survives and
  // only loses its tie to the task, as does the user's own. The other run is deleted.
  assert.equal(conversations.find(own.conversation_id), undefined);
  assert.equal(conversations.get(asking.conversation_id).extra.cron_job_id, undefined);
  assert.equal(conversations.get(home.id).extra.cron_job_id, undefined);
});

test('a task goes on in a new conversation when its own was archived or deleted', async (t) => {
  const schedules = await startOnTestClock(t);
  const home = await createConversation(client, { assistant: { id: assistant.id } });
  const { id } = await schedules.create(draftOf({ conversation_id: home.id, execution_mode: 'existing' }));
  await sessions.ensure(home.id);
  await sessions.setOption(home.id, 'model', 'large');
  await sessions.setOption(home.id, 'mode', 'plan');
  const used = [home.id];
  // The first round archives the user's conversation, the second deletes the one that the task
  // opened in its place. So a replacement has to be replaceable as well.
  for (const lose of [() => conversations.setArchived(home.id, true), () => conversations.remove(used.at(-1) ?? '')]) {
    await lose();
    const { conversation_id } = await schedules.runNow(id);
    // push returns the new length, and less one for the user's conversation that is the number of
    // runs so far: 1 in the first round, 2 in the second.
    await waitForEnds(id, used.push(conversation_id) - 1);
    assert.equal(new Set(used).size, used.length);
    assert.partialDeepStrictEqual(schedules.get(id), { metadata: { conversation_id }, state: { last_status: 'ok' } });
    // What was allowed there holds here, and no more.
    assert.partialDeepStrictEqual(conversations.get(conversation_id).extra, {
      current_model_id: 'large',
      session_mode: 'plan',
    });
  }
});

test('a task goes on with its files when its chat is archived, also once the archive is emptied', async (t) => {
  const schedules = await startOnTestClock(t);
  const home = await createConversation(client, { assistant: { id: assistant.id } });
  const list = join(home.extra.workspace ?? '', 'prices.csv');
  writeFileSync(list, '3');
  const { id } = await schedules.create(draftOf({ conversation_id: home.id, execution_mode: 'existing' }));
  // The new conversation takes over the folder before the archived one is deleted. The deletion
  // must then see that the folder is still in use and leave the file alone.
  await conversations.setArchived(home.id, true);
  const { conversation_id } = await schedules.runNow(id);
  await waitForEnds(id);
  await conversations.remove(home.id);
  assert.equal(conversations.get(conversation_id).extra.workspace, home.extra.workspace);
  assert.ok(existsSync(list));
});

test('whoever lets an agent delete a task is told when files go with its runs', async (t) => {
  const schedules = await startOnTestClock(t);
  for (const isInProject of [false, true]) {
    // The project folder is removed at the end of each round, when `using` disposes of it.
    using project = createTemporaryFolder();
    // Without a workspace the run gets a folder that goes with it, so the question must speak of
    // files. A project folder outlives the task, so there the question must not mention them.
    const workspace = isInProject ? project.path : undefined;
    const { id } = await schedules.create(draftOf({ agent_config: { assistant_id: assistant.id, workspace } }));
    await schedules.runNow(id);
    await waitForEnds(id);
    const chat = createChat(client, socket, await createConversation(client, { assistant: { id: assistant.id } }));
    const sent = await chat.send(`schedule delete_task ${JSON.stringify({ id })}`);
    const request = await chat.waitForRequest();
    assert.deepEqual(request.raw_input, { task: 'Report', takesFiles: !isInProject });
    assert.equal(/files/.test(request.title ?? ''), !isInProject);
    await chat.confirm(request, 'allow');
    await chat.outcomeOf(sent);
  }
});

test('"Run now" fails when no run has begun', async (t) => {
  const schedules = await startOnTestClock(t);
  const lost = await registerScriptedAgent(client, [], 'Lost');
  const { id } = await schedules.create(draftOf({ agent_config: { assistant_id: lost.assistant.id } }));
  // The agent goes only after the task exists, since a draft with an unknown assistant would be
  // refused at creation. This way the failure comes up at the run, where the caller and the task's
  // state both have to learn of it.
  await client.call('DELETE', `/api/agents/custom/${lost.agent.id}`);
  await assert.rejects(schedules.runNow(id), { code: 'TEAM_ASSISTANT_NOT_FOUND' });
  assert.equal(schedules.get(id).state.last_status, 'error');
});

test('of the runs that wait behind a question which nobody answers for an hour, one is made up for', async (t) => {
  const { schedules, home, id, send } = await startBehindTurn(t);
  // The first attempt must have been refused before the hour goes by, or the calls counted below
  // would not tell a waiting run from one that started late.
  await waitFor('the first run to wait', () => send.mock.callCount() === 1);
  // The clock goes from 12:01:10 to 13:01:10, and the task falls due 60 more times behind the busy
  // conversation. None of these may try to send; the run that already waits stands for them all.
  await schedules.pass(60 * MINUTE_MS);
  sessions.cancel(home.id, undefined);
  await waitForEnds(id);
  // Refused at first, and taken once the conversation was free.
  assert.equal(send.mock.callCount(), 2);
  // The sum gives 13:02:00, the first whole minute after the pass. The plan kept moving while the
  // run waited.
  assert.equal(schedules.get(id).state.next_run_at_ms, NOON + 50_000 + 61 * MINUTE_MS);
});

for (const paused of ['a task', 'all tasks']) {
  test(`pausing ${paused} drops the runs that wait behind a turn`, async (t) => {
    const { schedules, home, id, send } = await startBehindTurn(t);
    // A run asked for by hand waits next to the scheduled one, so two runs have to be dropped and
    // two ends are awaited.
    await schedules.runNow(id);
    await waitFor('both runs to wait', () => send.mock.callCount() === 2);
    if (paused === 'all tasks') sessions.cancelAll();
    else {
      // The task is paused before the turn is cancelled. The other way round, the freed
      // conversation could take a waiting run before the pause reached it.
      await schedules.update(id, { enabled: false });
      sessions.cancel(home.id, undefined);
    }
    await waitForEnds(id, 2);
    assert.equal(schedules.get(id).state.last_status, 'skipped');
    // A dropped run leaves no trigger mark, so the conversation doesn't show a run that never
    // began.
    assert.deepEqual(artifacts.list(home.id), []);
  });
}

test("a team member's tasks run in its conversation, and all go with the member", async (t) => {
  const schedules = await startOnTestClock(t);
  const team = driveTeam(client, await createTeam(client, { Ann: assistant.id, Bob: assistant.id }));
  const { conversation_id } = team.slot('Bob');
  const draft = draftOf({ conversation_id, execution_mode: 'existing', agent_config: undefined });
  // Both tasks are created at the same moment for the same member. Only the first is run; the
  // second is there to show that the removal of the member takes every task of his, not just one.
  const [{ id }] = await Promise.all([schedules.create(draft), schedules.create(draft)]);
  await schedules.runNow(id);
  await waitForEnds(id);
  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Bob'), ['done']);

  await client.call('DELETE', team.pathOf('Bob'));
  assert.deepEqual(await client.call('GET', '/api/cron/jobs'), []);
});

test('a suggested skill becomes a card, and once saved it steers later runs', async (t) => {
  const schedules = await startOnTestClock(t);
  const skill = '---\nname: digest\ndescription: Short.\n---\nUse three bullets.';
  const { id } = await schedules.create(draftOf({ prompt: `say [SKILL_SUGGEST]\n${skill}\n[/SKILL_SUGGEST]` }));
  const first = await schedules.runNow(id);
  await waitForEnds(id);
  const payload = { cron_job_id: id, name: 'digest', description: 'Short.', skillContent: skill };
  // The first entry is the mark of the trigger, so the card for the skill is the second.
  assert.partialDeepStrictEqual(artifacts.list(first.conversation_id)[1], { status: 'pending', payload });

  await client.call('POST', `/api/cron/jobs/${id}/skill`, { content: skill });
  assert.equal(artifacts.list(first.conversation_id)[1]?.status, 'saved');
  // The reply to the prompt 'context' lets the test see what the agent was given. The saved
  // skill's text has to turn up in it, though the task's own prompt no longer holds it.
  await schedules.update(id, { message: 'context' });
  const { conversation_id } = await schedules.runNow(id);
  await waitForEnds(id, 2);
  const turnId = messages.latest(conversation_id, 'text')?.backend_turn_id ?? '';
  assert.match(readReply(messages, conversation_id, turnId), /Use three bullets/);
  await client.call('DELETE', `/api/cron/jobs/${id}/skill`);
  assert.deepEqual(await client.call('GET', `/api/cron/jobs/${id}/skill`), { has_skill: false });
});

test('a failed turn, and one cut off by the end of the backend, mark the task as failing', async (t) => {
  const schedules = await startOnTestClock(t);
  const failing = await schedules.create(draftOf({ prompt: 'fail' }));
  const cutOff = await schedules.create(draftOf({ prompt: 'wait' }));
  // Only the failing task is awaited, as the other would stay at work for good. Its run is still
  // open when the scheduler stops.
  await Promise.all([schedules.runNow(failing.id), schedules.runNow(cutOff.id), waitForEnds(failing.id)]);
  schedules.stop();
  // The next scheduler finds the open run in the stored state and has to settle it as an error
  // with a reason, as nobody is left to report its end.
  const next = await startOnTestClock(t);
  for (const { id } of [failing, cutOff])
    assert.ok(next.get(id).state.last_status === 'error' && next.get(id).state.last_error);
});

test('an agent that cannot start is tried again, and its failure is told in the task and in the conversation', async (t) => {
  const schedules = await startOnTestClock(t);
  const signedOut = await registerScriptedAgent(client, ['--signed-out'], 'Signed out');
  const { id } = await schedules.create(
    draftOf({ max_retries: 2, agent_config: { assistant_id: signedOut.assistant.id } }),
  );
  const ensure = t.mock.method(sessions, 'ensure');
  await schedules.pass(MINUTE_MS);
  await waitForEnds(id);
  // Two attempts in all, so `max_retries: 2` counts the first one too.
  assert.equal(ensure.mock.callCount(), 2);
  assert.equal(schedules.get(id).state.last_status, 'error');
  assert.ok(messages.latest(schedules.listConversations(id)[0]?.id ?? '', 'tips'));
});

test('a former task whose schedule cannot be read holds up no other, and shows what is wrong until it is mended', async (t) => {
  const schedules = await startOnTestClock(t);
  const { id } = await schedules.create(draftOf({}));
  const state = { last_status: 'error', last_error: 'It has six fields' };
  // The task is a copy of a valid one and is saved straight to the store, because the service
  // refuses a schedule with six fields.
  const unreadable = { ...schedules.get(id), id: 'unreadable', schedule: cron('0 0 9 * * *'), state };
  createScheduleStore(backend.services.database).save(unreadable);
  await schedules.pass(MINUTE_MS);
  await waitForEnds(id);
  const change = (changes: object) => client.call<CronJob>('PUT', '/api/cron/jobs/unreadable', changes);
  // Switching the task off needs no readable schedule and must keep the error on show. Switching
  // it on does need one and is refused; only a schedule that can be read clears the error.
  assert.partialDeepStrictEqual((await change({ enabled: false })).state, state);
  await assert.rejects(change({ enabled: true }), { code: 'BAD_REQUEST', message: /"0 0 9 \* \* \*" cannot be used/ });
  assert.equal((await change({ schedule: cron('0 9 * * *') })).state.last_error, undefined);
});

test('what cannot run is refused with its reason', async () => {
  // The drafts go to the backend's own scheduler, so no test clock is needed. The third is well
  // formed but names 31 February, a day that never comes, and has to be refused like a malformed
  // one.
  for (const [fields, expected] of [
    [{ schedule: cron('61 * * * *') }, { code: 'BAD_REQUEST' }],
    [{ schedule: cron('* * * * * *') }, { code: 'BAD_REQUEST' }],
    [{ schedule: cron('0 9 31 2 *') }, { code: 'BAD_REQUEST' }],
    [{ schedule: cron('0 9 * * *', 'Mars/Olympus') }, { code: 'BAD_REQUEST' }],
    [{ agent_config: undefined }, { code: 'TEAM_ASSISTANT_ID_REQUIRED' }],
    [{ agent_config: { assistant_id: 'x' } }, { code: 'TEAM_ASSISTANT_NOT_FOUND', details: { assistant_id: 'x' } }],
    [{ agent_config: { assistant_id: assistant.id, workspace: '/no/such' } }, { code: 'WORKSPACE_PATH_UNAVAILABLE' }],
  ] as const) {
    await assert.rejects(client.call('POST', '/api/cron/jobs', draftOf(fields)), expected);
  }
});
