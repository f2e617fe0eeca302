import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import type { Assistant } from '../../src/common/records/assistant.ts';
import type { CronJob } from '../../src/common/records/cron.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
after(() => app.stop());
const { page, backend } = app;
const chat = driveChatPage(app);
const { assistant } = await registerScriptedAgent(backend);
await page.setViewportSize({ width: 1280, height: 900 });

const main = page.locator('main');
const dialog = page.getByRole('dialog');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const listJobs = () => backend.call<CronJob[]>('GET', '/api/cron/jobs');
const BY_HAND = { schedule: { kind: 'cron', expr: '' }, execution_mode: 'new_conversation' };
const addJob = (fields: object) =>
  backend.call<CronJob>('POST', '/api/cron/jobs', {
    prompt: 'say done',
    agent_config: { assistant_id: assistant.id },
    ...fields,
  });

async function choose(label: string, option: string): Promise<void> {
  await dialog.getByLabel(label, { exact: true }).click();
  await page.locator('.ant-select-dropdown:visible .ant-select-item').getByText(option, { exact: true }).click();
}

/** Types into the list that has the focus. */
async function find(text: string): Promise<void> {
  await page.keyboard.type(text);
  await page
    .locator('.ant-select-item-option-active')
    .filter({ hasText: new RegExp(`^${text}`, 'i') })
    .waitFor();
}

test('a task is made in the editor, run at once, found again from its conversation, and deleted with it', async () => {
  await app.visit('/scheduled');
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await button('Save').click();
  await dialog.getByText('Please select an assistant').waitFor();
  await dialog.getByLabel('Name').fill('Morning news');
  await dialog.getByLabel('Assistant', { exact: true }).focus();
  await find('scrip');
  await page.keyboard.press('Enter');
  await dialog.getByLabel('Prompt').fill('say Three headlines. ; wait');
  await choose('Frequency', 'Daily');
  await dialog.getByLabel('Time', { exact: true }).focus();
  await find('10');
  await page.keyboard.press('Tab');
  await find('15');
  await button('Save').click();

  await main.getByRole('link', { name: /Morning news.*Every day at 10:15/ }).click();
  assert.partialDeepStrictEqual(await listJobs(), [{ schedule: { expr: '15 10 * * *' } }]);
  await button('Run now').click();
  await main.getByRole('heading', { name: /Morning news \d\d/ }).waitFor();
  await chat.messages.getByText('Three headlines.', { exact: true }).waitFor();
  await page.getByTestId('message-cron-trigger').waitFor();
  await page.getByTestId('cron-pill').click();

  await main.getByRole('link', { name: /Morning news \d\d/ }).waitFor();
  await main.getByRole('switch', { name: 'Morning news' }).click();
  await main.getByText('Paused', { exact: true }).waitFor();
  const question = page.getByRole('tooltip');
  // A hurried second Enter, or the next Tab, does nothing else.
  await button('Delete').press('Enter');
  await question.locator('button:focus').press('Enter');
  await question.waitFor({ state: 'hidden' });
  await main.locator('button:focus').press('Enter');
  await question.locator('button:focus').press('Tab');
  await question.locator('button:focus', { hasText: 'Delete' }).press('Enter');
  await main.getByText('No scheduled tasks').waitFor();
  await page.locator('aside').getByText('Morning news').waitFor({ state: 'detached' });
});

test('what is to become a task by chat goes to an assistant that writes, not to the picture studio of last time', async () => {
  await app.visit('/guid');
  await main.getByRole('button', { name: 'More', exact: true }).click();
  await button('Image Studio').click();
  await page.getByTestId('media-composer').waitFor();
  await app.visit('/scheduled');
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create via chat' }).click();
  await waitFor('the prompt', async () => (await page.getByTestId('guid-input').inputValue()).includes('/cron'));
  // The tests after this one write at home.
  await button('Orvel Rure').click();
});

test('a schedule that the editor cannot say survives a new name, runs by the clock, and its runs can be deleted', async () => {
  const schedule = { kind: 'every', everyMs: 1_500, description: 'Often' };
  const { id } = await addJob({ name: 'Old', schedule, execution_mode: 'new_conversation', queue_enabled: true });
  await app.visit(`/scheduled/${id}`);
  await button('Edit').click();
  await dialog.getByLabel('Name').fill('New');
  await button('Save').click();
  await main
    .getByRole('link', { name: /^New \d\d/ })
    .first()
    .waitFor();
  assert.partialDeepStrictEqual(await backend.call('PUT', `/api/cron/jobs/${id}`, { enabled: false }), { schedule });

  await button('Edit').click();
  await dialog.getByText('Often').waitFor();
  await choose('Frequency', 'Manual');
  await button('Save').click();
  await waitFor('the task to be manual', async () =>
    (await listJobs()).some(({ schedule }) => schedule.kind === 'cron'),
  );

  await main.getByRole('button', { name: 'Batch Manage' }).click();
  await main.getByText('Select All').click();
  await main.getByRole('button', { name: 'Batch Delete' }).click();
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await page.getByText(/topics? deleted/).waitFor();
  await backend.call('DELETE', `/api/cron/jobs/${id}`);
});

test('a run that is slow to begin does not fetch who has gone on, and an editor outlives its deleted task', async () => {
  const { id } = await addJob({ name: 'Slow', ...BY_HAND });
  await app.visit(`/scheduled/${id}`);
  const release = await holdRequests(page, `**/${id}/run`);
  await button('Run now').click();
  await app.visit('/guid');
  await page.getByTestId('guid-input').waitFor();
  release();
  await page.getByText('Task execution triggered').waitFor();
  await page
    .locator('aside')
    .getByText(/^Slow \d\d/)
    .waitFor();
  assert.equal(app.currentRoute(), '/guid');

  await app.visit(`/scheduled/${id}`);
  const begin = await holdRequests(page, `**/${id}/run`);
  await button('Run now').click();
  const starting = main.locator('.ant-btn-loading', { hasText: 'Run now' });
  await starting.waitFor();
  await button('Edit').click();
  await dialog.getByLabel('Prompt').fill('Long in\nthe making');
  begin();
  await starting.waitFor({ state: 'detached' });
  assert.equal(app.currentRoute(), `/scheduled/${id}`);
  await backend.call('DELETE', `/api/cron/jobs/${id}`);
  await main.getByText('Task not found').waitFor();
  await button('Save').click();
  await dialog.getByText('Failed to save').waitFor();
  assert.equal(await dialog.getByLabel('Prompt').inputValue(), 'Long in\nthe making');
  await button('Cancel').click();
  await button('Confirm Exit').click();
  await dialog.first().waitFor({ state: 'detached' });
});

test('a task whose answer is lost on the way is saved, and not made twice', async () => {
  await app.visit('/scheduled');
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await dialog.getByLabel('Name').fill('Once');
  await choose('Assistant', 'Scripted');
  await dialog.getByLabel('Prompt').fill('say done');
  let isOffline = true;
  await page.route('**/api/cron/jobs{,/*}', async (route) => {
    if (!isOffline) return route.continue();
    const request = route.request();
    if (request.method() === 'POST') await backend.call('POST', '/api/cron/jobs', request.postDataJSON());
    return route.abort();
  });
  await button('Save').click();
  await dialog.getByText('Failed to save').waitFor();
  isOffline = false;
  await button('Save').click();
  await dialog.first().waitFor({ state: 'detached' });
  const made = (await listJobs()).filter(({ name }) => name === 'Once');
  assert.equal(made.length, 1);
  await page.unrouteAll({ behavior: 'wait' });
  await backend.call('DELETE', `/api/cron/jobs/${made[0]?.id}`);
});

test('"Run now" whose answers are lost on the way begins one run, and leads to it when tried again', async () => {
  const { id } = await addJob({ name: 'Sent once', ...BY_HAND });
  await app.visit(`/scheduled/${id}`);
  await page.route(`**/api/cron/jobs/${id}/run`, async (route) => {
    await backend.call('POST', `/api/cron/jobs/${id}/run`, route.request().postDataJSON());
    await route.abort();
  });
  await button('Run now').click();
  await page.getByText('Connection failed').waitFor();
  await page.unrouteAll({ behavior: 'wait' });
  await button('Run now').click();
  await main.getByRole('heading', { name: /^Sent once \d\d/ }).waitFor();
  assert.equal((await backend.call<unknown[]>('GET', `/api/cron/jobs/${id}/conversations`)).length, 1);
  await backend.call('DELETE', `/api/cron/jobs/${id}`);
});

test('a task whose provider or agent was deleted says so before its next run fails', async () => {
  using stub = await startProviderStub();
  const { id } = await backend.call<{ id: string }>('POST', '/api/providers', stub.provider);
  const model = { provider_id: id, model: STUB_MODEL };
  const agent_config = { assistant_id: 'generated-kestrix', model };
  const schedule = { kind: 'cron', expr: '0 3 * * *' };
  const ongoing = await chat.create('generated-kestrix', { model });
  const leaver = await registerScriptedAgent(backend, [], 'Leaver');
  const left = await chat.create(leaver.assistant.id);
  const continued = { schedule, execution_mode: 'existing' };
  const jobs = [
    await addJob({ name: 'Nightly', schedule, execution_mode: 'new_conversation', agent_config }),
    await addJob({ name: 'Ongoing', ...continued, conversation_id: ongoing.id }),
    await addJob({ name: 'Left', ...continued, conversation_id: left.id, agent_config: undefined }),
  ];
  await backend.call('DELETE', `/api/providers/${id}`);
  await backend.call('DELETE', `/api/agents/custom/${leaver.agent.id}`);
  await app.visit('/scheduled');
  for (const [name, reason] of [
    ['Nightly', `${STUB_MODEL} is no longer available`],
    ['Ongoing', `${STUB_MODEL} is no longer available`],
    ['Left', 'The selected agent is not installed'],
  ] as const) {
    const row = main.getByRole('listitem').filter({ hasText: name });
    await row.getByRole('img', { name: reason }).waitFor();
  }
  for (const job of jobs) await backend.call('DELETE', `/api/cron/jobs/${job.id}`);
});

test('a task whose run waits for an answer says so, and where to give it', async () => {
  const { id } = await addJob({
    name: 'Careful',
    prompt: 'ask',
    schedule: { kind: 'cron', expr: '0 3 * * *' },
    execution_mode: 'new_conversation',
  });
  await app.visit('/scheduled');
  const row = main.getByRole('listitem').filter({ hasText: 'Careful' });
  await row.getByText('Active', { exact: true }).waitFor();
  await backend.call('POST', `/api/cron/jobs/${id}/run`);
  await row.getByText('Waiting for your answer').waitFor();
  await row.getByRole('link').click();
  await main.getByRole('link', { name: /^Careful.*Waiting for your answer/ }).click();
  await button('Stop').click();
  await app.visit('/scheduled');
  await row.getByText('Active', { exact: true }).waitFor();
  await backend.call('DELETE', `/api/cron/jobs/${id}`);
});

test('a task whose assistant was switched off is not called lost, and can still be changed', async () => {
  const { agent_id } = assistant;
  const reporter = await backend.call<Assistant>('POST', '/api/assistants', { name: 'Reporter', agent_id });
  const { id } = await addJob({
    name: 'Weekly',
    schedule: { kind: 'cron', expr: '0 3 * * *' },
    execution_mode: 'new_conversation',
    agent_config: { assistant_id: reporter.id },
  });
  await backend.call('PATCH', `/api/assistants/${reporter.id}/state`, { enabled: false });
  await app.visit(`/scheduled/${id}`);
  await main.getByText('Reporter').waitFor();
  assert.equal(await main.getByText('The selected assistant is no longer available').count(), 0);
  await button('Edit').click();
  await dialog.getByLabel('Name').fill('Weekly report');
  // An ongoing conversation keeps its assistant, and the form shows the one that stays.
  await choose('Assistant', 'Scripted');
  await dialog.getByText('Ongoing conversation').click();
  await dialog.locator('.ant-select', { hasText: 'Reporter' }).waitFor();
  await button('Save').click();
  await main.getByRole('heading', { name: 'Weekly report' }).waitFor();
  await backend.call('DELETE', `/api/cron/jobs/${id}`);
});

test('an agent schedules a task only when the user agrees, also in the mode in which it never asks', async () => {
  using stub = await startProviderStub();
  const provider = await backend.call<{ id: string }>('POST', '/api/providers', stub.provider);
  const { name } = await chat.open('generated-kestrix', {
    model: { provider_id: provider.id, model: STUB_MODEL },
    extra: { session_mode: 'yolo' },
  });
  const row = page.locator('.orvel-history-row', { hasText: name });
  await row.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Create scheduled task' }).click();
  await waitFor('the prompt', async () => (await chat.input.inputValue()).includes('/cron'));
  await chat.input.press('Enter');
  await chat.messages.getByText('Hello from the stub.').waitFor();
  const tool = stub.requests[0]?.body.tools?.find((offered) => offered.function.name.endsWith('create_task'));
  const toolCalls = [
    { name: tool?.function.name ?? '', input: { name: 'AI news', prompt: 'Search.', schedule: '0 10 * * *' } },
  ];

  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Tokyo' });
  for (const [answer, count] of [
    [/reject|deny/i, 0],
    [/allow once/i, 1],
  ] as const) {
    await chat.waitUntilIdle();
    stub.reply({ toolCalls }, { text: `There are ${count}.` });
    await chat.send('Go on');
    await chat.messages.getByText('Every day at 10:00', { exact: true }).waitFor();
    await chat.messages.getByRole('button', { name: answer }).click();
    await chat.messages.getByText(`There are ${count}.`).waitFor();
    assert.equal((await listJobs()).length, count);
  }
  await page.getByTestId('cron-pill').waitFor();
  await row.locator('[data-cron-status="active"]').waitFor();

  const [job] = await listJobs();
  assert.equal(job?.schedule.kind === 'cron' && job.schedule.tz, 'Asia/Tokyo');
  await devTools.detach();
  await backend.call('POST', `/api/cron/jobs/${job?.id}/run`);
  await chat.messages.getByTitle('AI news', { exact: true }).waitFor();
  await chat.waitUntilIdle();
  const chatRoute = app.currentRoute();
  for (const open of [() => row.click(), () => app.visit(chatRoute)]) {
    await app.visit('/guid');
    await page.getByTestId('guid-input').waitFor();
    await backend.call('POST', `/api/cron/jobs/${job?.id}/run`);
    await row.locator('[data-cron-status="unread"]').waitFor();
    await open();
    await row.locator('[data-cron-status="active"]').waitFor();
    await chat.waitUntilIdle();
  }

  // It is the person's own chat, and no run that could be deleted with others.
  await app.visit(`/scheduled/${job?.id}`);
  await main.getByRole('link', { name }).waitFor();
  assert.equal(await main.getByRole('button', { name: 'Batch Manage' }).count(), 0);
  await main.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('tooltip').getByText('"AI news" will be permanently deleted.').waitFor();
});

test('a task without a time zone gets the local one when the window starts', async () => {
  const { id } = await addJob({ name: 'Zoneless', schedule: { kind: 'cron', expr: '0 9 * * *' } });
  await page.reload();
  await waitFor('the repair', async () => (await listJobs()).some((job) => job.id === id && 'tz' in job.schedule));
});

test('"Keep awake" holds the sleep blocker, also after a restart, and says when the system refuses it', {
  skip: process.platform !== 'linux',
}, async () => {
  using folder = createTemporaryFolder();
  const held = join(folder.path, 'held');
  const inhibitor = `#!/bin/sh\ntrap 'rm -f "${held}"' EXIT\ntrap exit TERM\ntouch "${held}"\nread line\n`;
  const program = join(folder.path, 'systemd-inhibit');
  writeFileSync(program, inhibitor, { mode: 0o755 });
  const options = { userDataDir: join(folder.path, 'data'), env: { PATH: folder.path + delimiter + process.env.PATH } };

  for (const isOn of [false, true]) {
    await using own = await startApplication(options);
    await own.visit('/scheduled');
    await waitFor('the blocker to be as it was left', () => existsSync(held) === isOn);
    await own.page.getByRole('switch', { name: 'Keep awake', checked: isOn }).click();
    await waitFor('the blocker to follow', () => existsSync(held) !== isOn);
    if (isOn) {
      writeFileSync(program, '#!/bin/sh\nexit 1\n');
      await own.page.getByRole('switch', { name: 'Keep awake' }).click();
      await own.page.getByText('the computer can still go to sleep').waitFor();
    }
    await own.stop();
    await waitFor('the blocker to end with the application', () => !existsSync(held));
  }
});

test('the editor says when an agent has no mode that never asks', async () => {
  const { agent } = await registerScriptedAgent(backend, ['--modes=build,plan'], 'Builder');
  await backend.call('POST', `/api/agents/${agent.id}/health-check`);
  await app.visit('/scheduled');
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await dialog.getByLabel('Assistant', { exact: true }).focus();
  await find('build');
  await page.keyboard.press('Enter');
  await dialog.getByText('a run may wait for your answer').waitFor();
  await dialog.getByText('Full access').waitFor({ state: 'detached' });
});
