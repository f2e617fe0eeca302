/*
 * Checks the rules of the task form without drawing it. Forms are opened from made-up jobs,
 * altered as a person would alter them, and then either judged by judgeForm or sent by saveTask to
 * answered requests whose bodies are compared. The cases cover who runs a task and with which
 * rights, what happens when its assistant is gone, and when a schedule is sent with its time zone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../../test/support/page-globals.ts';
import { sampleAssistant } from '../../../../../test/support/sample-assistant.ts';
import type { CronExecutionMode, CronJob } from '../../../../common/records/cron.ts';
import { getLocalTimeZone } from '../../../../common/time-zone.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { readScheduleChoice } from './expressions.ts';
import { judgeForm, openTaskForm, saveTask, type TaskForm } from './task-form.ts';

silenceConsole();
const assistants = [sampleAssistant('old'), sampleAssistant('new')];

/**
 * The stored assistant is "old", and an empty conversation_id means that no chat exists yet. The
 * schedule has a zone of its own, so that keeping it can be told from replacing it.
 */
function makeJob(execution_mode: CronExecutionMode, conversation_id = ''): CronJob {
  return {
    id: 'task',
    name: 'Report',
    enabled: true,
    schedule: { kind: 'cron', expr: '0 9 * * *', tz: 'Pacific/Niue', description: '' },
    target: { payload: { kind: 'message', text: 'Write it' }, execution_mode },
    metadata: { conversation_id, agent_config: { assistant_id: 'old' } },
    state: {},
  };
}

const open = { isAssistantEditable: true, hasFullAccess: true };
const unattended = { isAssistantEditable: false, hasFullAccess: true };
const bound = { isAssistantEditable: false, hasFullAccess: false };

// Each row gives the form's changes, the id of the assistant expected to run the task, and the
// expected rights. The job and home are taken out; the rest is laid over the form.
for (const [name, { job, home = 'standalone', ...changes }, runs, rights] of [
  ['a new task', {}, 'new', open],
  ['a new task that goes on in the conversation of its first run', { executionMode: 'existing' }, 'new', open],
  ['a task with new conversations', { job: makeJob('new_conversation', 'chat') }, 'new', open],
  [
    'one that is to go on in its chat',
    { job: makeJob('new_conversation', 'chat'), executionMode: 'existing' },
    'old',
    bound,
  ],
  [
    'one that has no chat yet to go on in',
    { job: makeJob('new_conversation'), executionMode: 'existing' },
    'old',
    unattended,
  ],
  ['a task of a chat', { job: makeJob('existing', 'chat') }, 'old', bound],
  [
    'one that is to leave its chat',
    { job: makeJob('existing', 'chat'), executionMode: 'new_conversation' },
    'old',
    unattended,
  ],
  [
    'a task of a team',
    { job: makeJob('existing', 'chat'), home: 'team', executionMode: 'new_conversation' },
    'old',
    bound,
  ],
  [
    'a task whose conversation is yet to be read',
    { job: makeJob('new_conversation', 'chat'), home: 'checking' },
    'new',
    bound,
  ],
] satisfies [string, Partial<TaskForm> & { job?: CronJob; home?: 'team' | 'checking' }, string, object][]) {
  test(`who runs ${name}, and with which rights`, () => {
    // The person has picked "new" in every case, so a result of "old" shows that the choice was
    // overruled by the stored task.
    const typed = { ...openTaskForm(job), assistantId: 'new', ...changes };
    const judged = judgeForm(typed, { job, home, assistants });
    assert.partialDeepStrictEqual(judged, { ...rights, assistant: { id: runs } });
  });
}

test('an assistant that is gone has to be replaced, unless its conversation goes on without it', () => {
  const lacksAssistant = (job: CronJob) => {
    // An empty list means that the assistants are known and this one is not among them; an
    // undefined list would not count it as lost.
    const { isAssistantLost, gaps } = judgeForm(openTaskForm(job), { job, home: 'standalone', assistants: [] });
    return [isAssistantLost, gaps.assistant !== undefined];
  };
  assert.deepEqual(lacksAssistant(makeJob('new_conversation')), [true, true]);
  assert.deepEqual(lacksAssistant(makeJob('existing', 'chat')), [true, false]);
});

test('a task of another time zone keeps it, until its times are said to be meant here', async (t) => {
  const job = makeJob('new_conversation');
  const requests = answerRequests(t, () => Response.json(job));
  const form = openTaskForm(job);
  const schedule = readScheduleChoice('0 10 * * *');
  // Only the name differs here, so no schedule may be sent. The next two calls change the hour and
  // the zone, one at a time.
  await saveTask({ ...form, name: 'New' }, undefined, job);
  await saveTask({ ...form, schedule }, undefined, job);
  await saveTask({ ...form, timeZone: undefined }, undefined, job);
  const sent = requests.map(({ body }) => fieldsOf(body).schedule);
  assert.partialDeepStrictEqual(sent, [
    undefined,
    { expr: '0 10 * * *', tz: 'Pacific/Niue' },
    { expr: '0 9 * * *', tz: getLocalTimeZone() },
  ]);
});
