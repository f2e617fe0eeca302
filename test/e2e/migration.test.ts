/*
 * Starts the application on folders with an old database or an old config store, and checks what
 * has become of their contents. A test fills its folder first, because the import and the handover
 * run at start. It then waits until the output or the new database shows that the step is over,
 * and only after that asks the API, the window or the files on disk. Besides the normal course,
 * the tests cover a second start, a store that cannot be read, a database that cannot be upgraded,
 * and an import interrupted by kills.
 */
import assert from 'node:assert/strict';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { Assistant, AssistantDetail } from '../../src/common/records/assistant.ts';
import type { CronJob } from '../../src/common/records/cron.ts';
import { readStoreFile, writeStoreFile } from '../../src/main/base/storage/json-store.ts';
import { STORAGE_PATH } from '../../src/main/base/storage/paths.ts';
import { startApplication, startHost } from '../support/application.ts';
import { listConversations } from '../support/conversations.ts';
import { createLegacyDatabase, OLD_TIME } from '../support/legacy-database.ts';
import { STUB_KEY, STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { findFreePort } from '../support/webui.ts';

const BOT_TOKEN = '123456:old-bot-token';
const IMPORTED = 'The old database has been imported';
const HANDED_OVER = 'runBackendMigrations completed';

/**
 * Searches the whole output so far, so a line that was printed before the call counts as well.
 */
const waitForLine = (host: { getOutput(): string }, line: string) =>
  waitFor(`the line "${line}"`, () => host.getOutput().includes(line), 120_000);
const configPathOf = (userDataDir: string) => join(userDataDir, 'config', STORAGE_PATH.config);
const stdio = (name: string) => ({ id: name, name, enabled: true, transport: { type: 'stdio', command: name } });

test('an old database shows in the window, with its teams, tasks and bots, and a chat goes on', async () => {
  using folder = createTemporaryFolder();
  using stub = await startProviderStub();
  const [dataDir, project] = [join(folder.path, 'kestui'), join(folder.path, 'orchard')];
  mkdirSync(project);
  // The block closes the old database at its end, before the application starts and opens the same
  // file.
  {
    // The database begins at schema version 21, and the log is expected to tell of the way from
    // there to 26.
    using db = createLegacyDatabase(dataDir, 21);
    const model = { id: 'old', useModel: STUB_MODEL, apiKey: STUB_KEY };
    db.addChat('Pears', { type: 'kestrix', model, extra: { workspace: project, customWorkspace: true } }, [
      'How ripe?',
      'Very ripe',
    ]);
    // This conversation can be read but no longer continued: the checks below expect no input box
    // and a rejected message. Its `extra` also holds the token, so the search for secrets at the
    // end covers conversations as well as plugins.
    db.addChat('Retired', { type: 'gemini', extra: { gateway: { token: BOT_TOKEN } } }, [
      'About quinces',
      'They are hard',
    ]);
    // The JSON breaks off in the middle. This one message is to be skipped and named in the log,
    // while the others of its conversation arrive.
    db.add('messages', { id: 'torn', conversation_id: 'Retired', type: 'text', content: '{"content": "cut o' });
    // Two of the chats belong to the agents of the team. The third is bound to the bot by chat id
    // 7, which the user and session rows below repeat.
    for (const id of ['lead', 'mate', 'bot'])
      db.addChat(id, { extra: { backend: 'claude' }, channel_chat_id: id === 'bot' ? '7' : null });
    const agents = ['lead', 'mate'].map((id) => ({ slotId: `slot-${id}`, conversationId: id, agentName: id }));
    db.add('teams', { id: 't', user_id: 'u', name: 'Growers', workspace: project, agents, lead_agent_id: 'slot-lead' });
    db.add('mailbox', {
      id: 'm',
      team_id: 't',
      to_agent_id: 'slot-mate',
      from_agent_id: 'slot-lead',
      content: 'Pick them',
    });
    db.add('team_tasks', { id: 'k', team_id: 't', subject: 'Harvest' });
    const job = {
      schedule_description: 'Now and then',
      payload_message: 'Look',
      conversation_id: 'Pears',
      agent_type: 'kestrix',
      created_by: 'user',
    };
    // Nine o'clock on the first of January, every year. The next run is not stored here, so it has
    // to be worked out and must lie in the future.
    db.add('cron_jobs', { ...job, id: 'daily', name: 'Daily', schedule_kind: 'cron', schedule_value: '0 9 1 1 *' });
    // A job for a single moment keeps it as text, in milliseconds, and it must come back as the
    // same number.
    db.add('cron_jobs', {
      ...job,
      id: 'once',
      name: 'Once',
      schedule_kind: 'at',
      schedule_value: String(3 * OLD_TIME),
    });
    db.add('assistant_plugins', {
      id: 'p',
      type: 'telegram',
      name: 'Bot',
      enabled: 1,
      config: { credentials: { token: BOT_TOKEN } },
    });
    db.add('assistant_users', { id: 'ann', platform_user_id: '7', platform_type: 'telegram', authorized_at: OLD_TIME });
    db.add('assistant_sessions', {
      id: 's',
      user_id: 'ann',
      agent_type: 'acp',
      conversation_id: 'bot',
      chat_id: '7',
      last_activity: OLD_TIME,
    });
  }
  const { base_url: baseUrl, platform } = stub.provider;
  // The provider has the id "old", to which the model of the chat "Pears" refers. Without it that
  // chat would have nothing to go on with.
  await writeStoreFile(configPathOf(folder.path), {
    'model.config': [{ id: 'old', name: 'Old', platform, baseUrl, apiKey: STUB_KEY, model: [STUB_MODEL] }],
  });

  // The imported bot is enabled, so its requests are pointed at the local machine and do not reach
  // the public Telegram service.
  await using app = await startApplication({
    userDataDir: folder.path,
    env: { KESTCORE_TELEGRAM_API_URL: 'http://127.0.0.1:9' },
  });
  const { page, backend } = app;
  const get = <Answer>(path: string) => backend.call<Answer>('GET', `/api/${path}`);
  await Promise.all([waitForLine(app, IMPORTED), waitForLine(app, HANDED_OVER)]);
  // The s flag lets ".*" run across line breaks, as the upgrade and the skipped message may be
  // told of on different lines.
  assert.match(app.getOutput(), /legacyDbMigrations v21->v26.*Skipped messages torn/s);

  await page.locator('aside').getByText('Retired').click();
  await page.getByText('They are hard').waitFor();
  // Counted once the old answer is visible, or a page that is still loading would pass for one
  // without an input.
  assert.equal(await page.locator('main').getByRole('textbox').count(), 0);
  await assert.rejects(backend.call('POST', '/api/conversations/Retired/messages', { content: 'Still there?' }));
  assert.match(JSON.stringify(await get('messages/search?keyword=quinces')), /Retired/);

  stub.reply({ text: 'Still ripe' });
  await page.locator('aside').getByText('Pears').click();
  await page.getByText('Very ripe').waitFor();
  await page.locator('main').getByRole('textbox').fill('And now?');
  await page.keyboard.press('Enter');
  await page.getByText('Still ripe').waitFor();

  assert.match(JSON.stringify(await get('teams')), /Growers.*slot-lead.*slot-mate/);
  assert.match(JSON.stringify([await get('teams/t/mailbox'), await get('teams/t/tasks')]), /Pick them.*Harvest/);
  const [daily, once] = await get<CronJob[]>('cron/jobs');
  // A missing job or time becomes 0 and fails the comparison.
  assert.ok((daily?.state.next_run_at_ms ?? 0) > Date.now());
  assert.equal(once?.state.next_run_at_ms, 3 * OLD_TIME);
  assert.partialDeepStrictEqual(daily?.metadata.agent_config, { workspace: project, model: { model: STUB_MODEL } });
  assert.partialDeepStrictEqual(await get('channel/plugins'), [{ type: 'telegram', enabled: true }]);
  assert.partialDeepStrictEqual(await get('channel/sessions'), [{ conversation_id: 'bot' }]);

  const told = JSON.stringify(await listConversations(backend)) + app.getOutput();
  // Latin-1 turns each byte into one character, so binary files can be searched as text. The
  // prefix also takes in the files that SQLite keeps beside the database, where recent writes may
  // still be.
  const stored = readdirSync(dataDir).flatMap((name) =>
    name.startsWith('kestcore.db') ? readFileSync(join(dataDir, name), 'latin1') : [],
  );
  for (const secret of [BOT_TOKEN, STUB_KEY]) assert.ok(![told, ...stored].some((text) => text.includes(secret)));

  // The workspace of this chat is a folder of the user's own, so it must outlive the chat.
  await backend.call('DELETE', '/api/conversations/Pears');
  assert.ok(existsSync(project));
});

test('the old settings are handed over once, and what is changed afterwards stays', async () => {
  using folder = createTemporaryFolder();
  const rulesFolder = join(folder.path, 'config', STORAGE_PATH.assistants);
  mkdirSync(rulesFolder, { recursive: true });
  // The rules of an assistant lie under its id and a locale. The third name merely begins with the
  // same id, and its text must not turn up as rules.
  for (const [name, text] of Object.entries({
    'poet.en-US': 'Rhyme',
    'poet.de-DE': 'Reime',
    'poet-skills.en-US': 'No',
  })) {
    writeFileSync(join(rulesFolder, `${name}.md`), text);
  }
  // Whole entries stand beside incomplete ones: a provider without an id, a prompt that is a
  // number, a picture that does not exist, a blank name, a server without transport. None of them
  // may keep the others from being handed over.
  await writeStoreFile(configPathOf(folder.path), {
    'acp.promptTimeout': 99,
    language: 'de-DE',
    'model.config': [
      {
        id: 'a',
        name: 'A',
        platform: 'custom',
        apiKey: 'key',
        model: ['m'],
        modelHealth: { m: { status: 'healthy', lastCheck: 5 } },
      },
      { id: 'b', name: 'B', platform: 'custom', enabled: false, contextLimit: null },
      { name: 'C', platform: 'custom' },
      { id: 'd', name: 'D', platform: 'bedrock', bedrockConfig: { authMethod: 'profile', region: 'eu' } },
    ],
    assistants: [
      {
        id: 'poet',
        name: 'Poet',
        presetAgentType: 'claude',
        prompts: ['A sonnet', 7],
        avatar: join(folder.path, 'gone.png'),
      },
      { name: ' ' },
      { id: 'builtin-cowork', enabled: false },
    ],
    'mcp.config': [stdio('one'), stdio('two'), stdio('three'), { name: 'no transport' }],
    'assistant.telegram.agent': 'kestrix',
    'assistant.telegram.defaultModel': { id: 'a', use_model: 'm' },
  });

  // Both rounds use the same folder, and `await using` ends the application before the next round
  // starts.
  for (const isFirstStart of [true, false]) {
    await using app = await startApplication({ userDataDir: folder.path });
    const get = <Answer>(path: string) => app.backend.call<Answer>('GET', `/api/${path}`);
    await waitForLine(app, HANDED_OVER);
    assert.doesNotMatch(app.getOutput(), /migration step (failed|incomplete)/);

    assert.partialDeepStrictEqual(await get('providers'), [
      { id: 'a', model_health: { m: { last_check: 5 } } },
      { id: 'b', enabled: false },
      { name: 'C' },
      { id: 'd', enabled: false, bedrock_config: { region: 'eu' } },
    ]);
    const own = (await get<Assistant[]>('assistants')).filter(({ source }) => source === 'user');
    // The prompt 7 is dropped because it is not text, and the blank name becomes "Untitled" with
    // the agent "kestrix".
    assert.deepEqual(
      own.map(({ name, agent_id, prompts }) => [name, agent_id, prompts]),
      [
        ['Poet', 'claude', ['A sonnet']],
        ['Untitled', 'kestrix', []],
      ],
    );
    const readRules = async (locale: string) =>
      (await get<AssistantDetail>(`assistants/poet?locale=${locale}`)).rules.content;
    assert.deepEqual([await readRules('en-US'), await readRules('de-DE')], ['Rhyme', 'Reime']);
    const servers = await get<{ name: string; builtin?: boolean }[]>('mcp/servers');
    assert.deepEqual(
      servers.flatMap(({ name, builtin }) => (builtin ? [] : name)),
      ['one', 'two', 'three'],
    );
    assert.partialDeepStrictEqual(servers, [{ name: 'chrome-devtools', enabled: false }]);
    assert.partialDeepStrictEqual(await get('channel/settings/telegram'), {
      assistant: { assistant_id: 'generated-kestrix' },
      default_model: { use_model: 'm' },
    });
    // The old store still says 99 at the second start. Reading 120 then shows that the value was
    // not handed over again.
    assert.partialDeepStrictEqual(await get('settings/client'), {
      'acp.promptTimeout': isFirstStart ? 99 : 120,
      language: 'de-DE',
    });
    await app.page.locator('html[lang="de-DE"]').waitFor();
    // Equal data could also come from a second handover with the same result, so the output has to
    // show that there was nothing left to do.
    if (!isFirstStart)
      assert.match(
        app.getOutput(),
        /no legacy servers found.*flag already set.*imported 0 missing defaults, updated image server: no/s,
      );
    await app.backend.call('PUT', '/api/settings/client', { 'acp.promptTimeout': 120 });
  }
});

test('a config store that cannot be read is not marked as handed over', async () => {
  using folder = createTemporaryFolder();
  mkdirSync(join(folder.path, 'config'));
  writeFileSync(configPathOf(folder.path), 'not what it should be');
  await using app = await startApplication({ userDataDir: folder.path });
  await waitForLine(app, HANDED_OVER);
  // Stopped before the store is read, so that a mark written late would be seen too.
  await app.stop();
  assert.doesNotMatch(JSON.stringify(readStoreFile(configPathOf(folder.path)) ?? {}), /Migrated/);
});

test('an old database that cannot be upgraded is told of in the log file, and the application starts', async () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(join(folder.path, 'kestui'), 10);
  db.addChat('Pears', {}, ['How ripe?']);
  // A table of this name with other columns is in the way of the upgrade, which is expected to
  // fail at version 26.
  db.exec('CREATE TABLE acp_session (other TEXT)');
  await using app = await startApplication({ userDataDir: folder.path });
  await waitForLine(app, 'has not been upgraded, and is left alone');
  assert.deepEqual((await listConversations(app.backend)).items, []);
  const logs = globSync('logs/**/*.log', { cwd: folder.path }).map((name) => readFileSync(join(folder.path, name)));
  // The files were read as buffers, and `join` turns them into text.
  assert.match(logs.join(''), /Migration v26 failed/);
});

test('100,000 messages arrive once and in order, although host and backend are killed ten times', async () => {
  using folder = createTemporaryFolder();
  const dataDir = join(folder.path, 'kestui');
  {
    using db = createLegacyDatabase(dataDir, 10);
    // Each message holds its own index within its chat, 0 to 1999, so the order can be checked
    // from the content alone. Fifty such chats make 100,000 messages.
    const texts = Array.from({ length: 2000 }, (_, index) => String(index));
    // One transaction around all rows spares SQLite a commit for each of them.
    db.transaction(() => {
      for (let chat = 0; chat < 50; chat += 1) db.addChat(`chat-${chat}`, {}, texts);
    });
  }
  // Without a display. It ends when its port is taken, and the standard one may be.
  const port = await findFreePort();
  const startHeadless = () => startHost({ userDataDir: folder.path, args: ['--webui', `--port=${port}`] });
  for (let kill = 0; kill < 10; kill += 1) {
    const host = startHeadless();
    // Three rounds wait for a line from the start of the host, the other seven until the backend
    // is ready. The random pause of up to 300 ms lets the kills fall at different points of the
    // work.
    await waitForLine(host, kill < 3 ? '[Orvel Rure:init] 5b.' : 'KESTCORE_READY');
    await delay(Math.random() * 300);
    // SIGKILL leaves the host no chance to end its child, so the backend is killed by its own id.
    // It may not be running yet in a round that stops early.
    const { backend } = host.getPids();
    if (backend) process.kill(backend, 'SIGKILL');
    await host.stop('SIGKILL');
  }

  await using _host = startHeadless();
  // Reads beside the running host, without writing, and waits up to ten seconds when the database
  // is locked.
  using database = new DatabaseSync(join(dataDir, 'kestcore.db'), { readOnly: true, timeout: 10_000 });
  // The import is over when its progress names no table any more. Until then the query finds no
  // row, and `get` returns undefined.
  await waitFor(
    'the import',
    () => database.prepare("SELECT 1 FROM legacy_import WHERE progress ->> 'table' IS NULL").get(),
    150_000,
  );
  // row_number counts from 1 and the contents from 0, so the message "41" belongs in place 42. A
  // message that is missing, doubled or out of order makes at least one place differ, and the sum
  // rises above 0.
  const counts = database.prepare(`SELECT
    (SELECT count(*) FROM conversations WHERE archived_at IS NULL) AS chats, count(*) AS messages, sum(place != content ->> 'content' + 1) AS misplaced
    FROM (SELECT content, row_number() OVER (PARTITION BY conversation_id ORDER BY seq) AS place FROM messages)`);
  // The strict comparison also looks at prototypes, so the row is copied into a plain object
  // first.
  assert.deepEqual({ ...counts.get() }, { chats: 50, messages: 100_000, misplaced: 0 });
});
