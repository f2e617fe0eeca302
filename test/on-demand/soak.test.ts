// `npm run test:soak`: twenty minutes of chats, a team, a task each minute and a chat bot leave nothing behind.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { ApiPairingRequest } from '../../src/common/api/channel-mappers.ts';
import type { CronJob } from '../../src/common/records/cron.ts';
import { startApplication, type TestApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { PROTOCOLS } from '../support/chat-platforms/protocols.ts';
import { SECRET, type StandIn, startStandIn } from '../support/chat-platforms/stand-in.ts';
import { listConversations } from '../support/conversations.ts';
import { listProcesses, readMemoryMb } from '../support/processes.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTeam, driveTeam, mailTo } from '../support/teams.ts';
import { waitFor } from '../support/wait-for.ts';

const MINUTE_MS = 60_000;
/**
 * With the two rests, a run takes at least 2 + 1.5 + 20 + 1.5 = 25 minutes.
 */
const WARM_UP_MS = 2 * MINUTE_MS;
const SOAK_MS = 20 * MINUTE_MS;
/** Long enough for idle connections to close and for Node.js to give memory back. */
const REST_MS = 1.5 * MINUTE_MS;
const ROUND_PAUSE_MS = 3_000;
/**
 * Memory, nodes and listeners may grow by a quarter: from 80 MB, 100 MB still passes and 101 MB
 * fails.
 */
const MEMORY_TOLERANCE = 1.25;

// The counts of files, sockets and watchers are read from `/proc`, which other platforms lack or
// lay out differently.
test('memory, processes, sockets and watchers come back to where they began', {
  skip: process.platform !== 'linux',
}, async () => {
  using telegram = await startStandIn('telegram', PROTOCOLS.telegram);
  await using app = await startApplication({ env: telegram.env });
  const { assistant } = await registerScriptedAgent(app.backend, ['--http']);
  await connectBot(app, telegram, assistant.id);

  // Code is loaded at first use and then stays, so the beginning is taken after everything has been used.
  await work(app, telegram, assistant.id, WARM_UP_MS);
  const before = await takeStock(app);
  const done = await work(app, telegram, assistant.id, SOAK_MS);
  const after = await takeStock(app);
  console.log(done);
  console.table(
    Object.fromEntries(Object.keys(before).map((name) => [name, { before: before[name], after: after[name] }])),
  );

  // Twenty minutes must bring at least 19 runs; one may be lost where the work starts or ends
  // between two full minutes.
  assert.ok(done.taskRuns >= SOAK_MS / MINUTE_MS - 1);
  // The name of a row decides its rule, so renaming one in `takeStock` or `inspect` can change how
  // it is judged. Processes, sockets, open files and watchers get no tolerance: one more than
  // before is a failure.
  const grown = Object.entries(before).filter(
    ([name, value]) => (after[name] ?? 0) > (/MB|nodes|listeners/.test(name) ? value * MEMORY_TOLERANCE : value),
  );
  // Comparing with an empty list makes a failure print the rows that grew.
  assert.deepEqual(grown, []);
});

/**
 * Pairs the bot with the application: the assistant is set first, then the plugin is enabled, and
 * the `/start` of the bot's user brings a pairing request whose code is approved.
 */
async function connectBot({ backend: { call } }: TestApplication, bot: StandIn, assistant_id: string): Promise<void> {
  await call('PUT', '/api/channel/settings/telegram/assistant', { assistant_id });
  const config = { credentials: PROTOCOLS.telegram.toCredentials(SECRET) };
  await call('POST', '/api/channel/plugins/enable', { plugin_id: 'telegram', config });
  bot.write({ text: '/start' });
  // The list is empty until `/start` has been handled, so its first entry is asked for until there
  // is one.
  const { code } = await waitFor(
    'the code',
    async () => (await call<ApiPairingRequest[]>('GET', '/api/channel/pairings'))[0],
  );
  await call('POST', '/api/channel/pairings/approve', { code });
}

/** Uses everything in rounds, and then deletes what it has made. */
async function work(app: TestApplication, bot: StandIn, assistantId: string, durationMs: number) {
  const { call } = app.backend;
  // The socket is opened before the job is made, so that no run is missed, and it counts the runs
  // of this call alone.
  using socket = await app.backend.openSocket();
  const chat = driveChatPage(app);
  const team = await createTeam(app.backend, { Lead: assistantId, Ann: assistantId });
  const crew = driveTeam(app.backend, team);
  const job = await call<CronJob>('POST', '/api/cron/jobs', {
    name: 'Every minute',
    prompt: 'say Tick',
    schedule: { kind: 'cron', expr: '* * * * *', tz: 'UTC' },
    agent_config: { assistant_id: assistantId },
  });

  let rounds = 0;
  // The time is checked between rounds only, so a round that has begun is finished and the work
  // can last somewhat longer than asked.
  for (const endMs = Date.now() + durationMs; Date.now() < endMs; rounds += 1) {
    // The mark differs from round to round, so a wait cannot be met by text from an earlier one.
    const mark = `mark${Date.now()}`;
    const { id } = await chat.open(assistantId);
    await chat.send(`markdown 5 ; tool 20 ; run echo hello ; say ${mark}done`);
    // The user's own message holds the same words, so only the assistant's messages are searched.
    await chat.messages.locator('[data-message-shell="assistant"]').getByText(`${mark}done`).waitFor();
    await app.visit(`/team/${team.id}`);
    await crew.ask('Lead', mailTo('Ann', 'markdown 2'));
    bot.write({ text: `say ${mark}` });
    await bot.waitForText(new RegExp(mark));
    await call('DELETE', `/api/conversations/${id}`);
    await delay(ROUND_PAUSE_MS);
  }

  // The page leaves the team's view before the team is deleted.
  await app.visit('/guid');
  const taskRuns = socket.received('cron.job-executed').length;
  // The job goes before the conversations are listed, so that it starts no new ones while they are
  // being deleted.
  await call('DELETE', `/api/cron/jobs/${job.id}`);
  await call('DELETE', crew.path);
  for (const { id } of (await listConversations(app.backend)).items) await call('DELETE', `/api/conversations/${id}`);
  return { rounds, taskRuns };
}

/**
 * Rests first, then measures. Garbage is collected in the window just before its heap is read, so
 * that only what is still held counts; the host and the backend have the rest alone to give memory
 * back.
 */
async function takeStock({ page, getPids }: TestApplication): Promise<Record<string, number>> {
  await delay(REST_MS);
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('HeapProfiler.collectGarbage');
  const { usedSize } = await devtools.send('Runtime.getHeapUsage');
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters');
  // The session is closed before the processes are inspected, so that it does not count among what
  // they hold open.
  await devtools.detach();
  const { host, backend } = getPids();
  return {
    ...inspect('host', host),
    ...inspect('backend', backend),
    'window: MB': Math.round(usedSize / 2 ** 20),
    'window: nodes': nodes,
    'window: listeners': jsEventListeners,
  };
}

/**
 * Reads what a process holds from its descriptors. A process that has gone, or a missing pid,
 * makes the read of its folder throw, which fails the test instead of giving zeros.
 */
function inspect(name: string, pid: number | undefined) {
  const files = readdirSync(`/proc/${pid}/fd`).map((fd) => ({
    target: readlinkSync(`/proc/${pid}/fd/${fd}`),
    watchers: readFileSync(`/proc/${pid}/fdinfo/${fd}`, 'utf8').match(/^inotify wd/gm)?.length ?? 0,
  }));
  // Only direct children count as processes. Sockets are recognised by link targets such as
  // `socket:[4711]` and count among the open files too. One inotify descriptor can hold many
  // watches, each on its own line of `fdinfo`, so the lines are added up.
  return {
    [`${name}: MB`]: Math.round(readMemoryMb(pid)),
    [`${name}: processes`]: listProcesses().filter(({ parentPid }) => parentPid === pid).length,
    [`${name}: sockets`]: files.filter(({ target }) => target.startsWith('socket:')).length,
    [`${name}: open files`]: files.length,
    [`${name}: watchers`]: files.reduce((sum, { watchers }) => sum + watchers, 0),
  };
}
