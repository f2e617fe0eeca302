import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Route } from 'playwright-core';
import { startApplication, type TestApplication } from '../support/application.ts';
import { createConversation } from '../support/conversations.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { callTool, createTeam, driveTeam, mailTo } from '../support/teams.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

function driveTeamPage({ page }: TestApplication) {
  const pane = (name: string) => page.locator('main').getByRole('region', { name, exact: true });
  const input = (name: string) => pane(name).locator('textarea').first();
  return {
    pane,
    input,
    tab: (name: string) => page.getByTestId('team-tab').filter({ hasText: name }),
    said: (name: string, text: string) => pane(name).getByText(text, { exact: true }).first().waitFor(),
    waitUntilReady: () => page.locator('button[aria-label="Add member"]:enabled').waitFor(),
    async send(name: string, text: string): Promise<void> {
      await input(name).fill(text);
      await input(name).press('Enter');
      await waitFor('the composer to empty', async () => (await input(name).inputValue()) === '');
    },
  };
}

test('a team is made, works while one member waits for permission, and finishes its run after a restart', async () => {
  using folder = createTemporaryFolder();
  let route: string;
  {
    await using app = await startApplication({ userDataDir: folder.path });
    const { page } = app;
    const team = driveTeamPage(app);
    for (const name of ['Lead', 'Ann', 'Bob']) await registerScriptedAgent(app.backend, ['--http'], name);
    await page.reload();
    await page.getByRole('button', { name: 'New Team' }).click();
    const dialog = page.getByRole('dialog');
    for (const name of ['Ann', 'Lead', 'Bob']) await dialog.getByRole('button', { name, exact: true }).click();
    await dialog.getByRole('button', { name: 'Set as Leader' }).first().click();
    await dialog.getByPlaceholder('Team name').fill('Crew');
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Continue Editing' }).click();
    // The answer is lost on the way, which makes no second team.
    await page.route('**/api/teams', async (route) => {
      await app.backend.call('POST', '/api/teams', route.request().postDataJSON());
      await route.abort();
    });
    const wakeUp = await holdRequests(page, /\/api\/teams\/[^/]+\//);
    await dialog.getByPlaceholder('Team name').press('Enter');
    const form = page.getByRole('dialog', { name: 'New Team' });
    await form.waitFor({ state: 'hidden' });
    // Blanks, too, that are typed before the team is awake do not make another one.
    await page.keyboard.type('let us begin at once', { delay: 40 });
    assert.equal(await form.count(), 0);
    wakeUp();
    await team.waitUntilReady();
    await page.unroute('**/api/teams');
    assert.equal((await app.backend.call<unknown[]>('GET', '/api/teams')).length, 1);
    await team.pane('Lead').getByText("Hi, I'm the Leader").waitFor();

    // Fills her pane, as an ordinary day does.
    await team.send('Ann', 'markdown');
    const task = callTool('create_task', { subject: 'Count the pears', owner: 'Bob', description: 'say Nine pears' });
    await team.send('Lead', `${mailTo('Ann', 'write a.txt pear')} ; ${task}`);
    await team.said('Bob', 'Nine pears');
    await team.tab('Ann').getByRole('img', { name: '1 pending permission request(s)' }).waitFor();
    await page.locator('[data-testid="team-row"][data-running="true"]').getByText('1', { exact: true }).waitFor();
    const heading = page.getByRole('button', { name: /^Teams/ });
    await heading.click();
    await heading.getByText('1', { exact: true }).waitFor();
    await heading.click();
    const allow = team
      .pane('Ann')
      .getByRole('button', { name: /^Allow/ })
      .first();
    const findHeight = async () => Math.round((await allow.boundingBox())?.y ?? Number.NaN);
    const height = await findHeight();
    await team.send('Lead', mailTo('Ann', 'say Later'));
    await team.said('Ann', 'Processing… 1 queued');
    assert.equal(await findHeight(), height, 'mail moves no button from under the pointer');
    await allow.click();
    await team.said('Ann', 'I wrote a.txt.');
    await team
      .tab('Ann')
      .getByRole('img', { name: /pending permission/ })
      .waitFor({ state: 'detached' });
    await page.locator('[data-testid="team-row"][data-running="false"]').waitFor();

    await page.getByTestId('team-view-toggle').getByRole('button', { name: 'Board' }).click();
    await team.pane('Bob').locator('[data-kind="task"]').getByText('Count the pears').waitFor();
    await team.pane('Ann').getByText('Read', { exact: true }).first().waitFor();
    await page.getByText('System messages').click();
    await team.pane('Lead').getByText('Idle notice').first().waitFor();
    await page.getByTestId('team-view-toggle').getByRole('button', { name: 'Parallel' }).click();

    await team.send('Ann', 'wait');
    await team.send('Ann', mailTo('Lead', 'say All done'));
    await team.said('Ann', 'Processing… 1 queued');
    route = app.currentRoute();
  }
  await using app = await startApplication({ userDataDir: folder.path });
  await app.visit(route);
  await driveTeamPage(app).said('Lead', 'All done');
  await driveTeamPage(app)
    .pane('Ann')
    .getByText(/The team goes on by itself, so there is nothing to send again/)
    .waitFor();
  await app.page.locator('[data-testid="team-row"][data-running="false"]').waitFor();
});

test('a member is interrupted, stopped, given a new context, renamed and removed, and its team archived', async () => {
  await using app = await startApplication();
  const { page } = app;
  const { id } = (await registerScriptedAgent(app.backend, ['--http'])).assistant;
  const broken = (await registerScriptedAgent(app.backend, ['--signed-out'], 'Broken')).assistant.id;
  const record = await createTeam(app.backend, { Lead: id, Ann: id, Bob: broken });
  const calls = driveTeam(app.backend, record);
  const team = driveTeamPage(app);
  await app.visit(`/team/${record.id}`);

  await page.getByText('Member Bob failed to start').waitFor();
  await team.send('Ann', 'say Still here');
  await team.said('Ann', 'Still here');
  await team.input('Lead').click();
  await team.pane('Ann').getByText('Still here', { exact: true }).click();
  await page.keyboard.type('for Ann');
  const waitForWords = (words: string) =>
    waitFor('the words to reach her', async () => (await team.input('Ann').inputValue()) === words);
  await waitForWords('for Ann');
  await team.input('Lead').click();
  await team.pane('Ann').evaluate((pane) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['3 pears'], 'pears.txt'));
    pane.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  });
  await team.pane('Ann').getByLabel('Remove pears.txt').click();
  await team.send('Ann', 'replace a.txt pears ; publish a.txt');
  const file = team.pane('Ann').getByTestId('deliverable-file-card');
  for (const use of [
    async () => {
      await file.getByRole('button', { name: 'More' }).click();
      await page.getByRole('menuitem', { name: 'Use this version' }).click();
    },
    () => file.getByRole('button', { name: 'Download' }).click(),
    async () => {
      await team.pane('Ann').getByRole('button', { name: 'Agent actions' }).click();
      await page.getByRole('menu', { name: 'Agent actions' }).waitFor();
      await page.keyboard.press('Escape');
    },
    async () => {
      await team.tab('Ann').getByText('Ann').click();
      await team.tab('Ann').getByText('Ann').click();
    },
  ]) {
    await team.input('Lead').click();
    await use();
    await page.keyboard.type('for Ann, too');
    await waitForWords('for Ann, too');
    await team.input('Ann').fill('');
  }
  await team.tab('Bob').getByRole('button', { name: 'Remove Team Member' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
  await team.tab('Bob').waitFor({ state: 'detached' });
  await page.getByText('failed to start').waitFor({ state: 'detached' });

  // What is chosen for the leader holds for all, also for a message that follows at once.
  const release = await holdRequests(page, '**/session-mode');
  await team.pane('Lead').getByRole('button', { name: 'Default' }).click();
  await page.getByRole('menuitemradio', { name: 'Plan Mode' }).click();
  await team.input('Ann').fill('options');
  await team.input('Ann').press('Enter');
  release();
  await team
    .pane('Ann')
    .getByText(/mode=plan/)
    .waitFor();

  await team.send('Ann', 'wait');
  await team.input('Ann').fill('say Instead');
  await team.pane('Ann').getByRole('button', { name: 'Interrupt & send' }).click();
  await team.said('Ann', 'Instead');
  await team.send('Ann', 'wait');
  await calls.send('Ann', 'write bad.txt oops');
  await team.pane('Ann').getByRole('button', { name: 'Stop', exact: true }).click();
  await calls.waitUntilDone();
  await team.said('Ann', 'Messages held back: 1');
  await calls.ask('Lead', mailTo('Ann', 'say Rather this'));
  await team.said('Ann', 'Rather this');
  await team.pane('Ann').getByRole('button', { name: 'Discard' }).click();
  await team.pane('Ann').getByText('Messages held back').waitFor({ state: 'detached' });

  await team.pane('Ann').getByRole('button', { name: 'Agent actions' }).click();
  await page.getByRole('menuitem', { name: /Start new context/ }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Start new context' }).click();
  await team.said('Ann', 'Started a new context for Ann.');

  await team.tab('Ann').getByText('Ann').dblclick();
  await page.keyboard.type(' Anna ');
  await page.keyboard.press('Enter');
  await team.pane('Anna').waitFor();

  // The answer is lost on the way, which is no failure.
  const loseAnswer = async (route: Route) => {
    await app.backend.call('POST', `${calls.path}/agents`, route.request().postDataJSON());
    await route.abort();
  };
  await page.route('**/agents', loseAnswer, { times: 1 });
  await page.getByRole('button', { name: 'Add member' }).click();
  await page.getByRole('dialog', { name: 'Add member' }).getByRole('button', { name: 'Scripted' }).click();
  await team.tab('Scripted').and(page.locator('[data-active="true"]')).waitFor();

  await page.getByRole('button', { name: 'Teams', exact: true }).click();
  const openMenu = () => page.getByTestId('team-row').getByRole('button', { name: 'More' }).click();
  await openMenu();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await page.getByRole('dialog').locator('input:focus').fill('Renamed');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await page.keyboard.type('and on', { delay: 40 });
  await waitFor('the words to reach the team', async () => (await team.input('Scripted').inputValue()) === 'and on');
  await team.input('Scripted').fill('');

  await openMenu();
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  await page.getByTestId('team-row').waitFor({ state: 'detached' });
  await waitFor('the home page', () => app.currentRoute() === '/guid');
});

test('a quote stays with its member while another streams, and one click wakes a member who was asked to stop', async () => {
  await using app = await startApplication();
  const { page } = app;
  const { id } = (await registerScriptedAgent(app.backend, ['--http'])).assistant;
  const record = await createTeam(app.backend, { Lead: id, Ann: id });
  const calls = driveTeam(app.backend, record);
  const team = driveTeamPage(app);
  await app.visit(`/team/${record.id}`);
  await team.waitUntilReady();

  await calls.ask('Ann', 'say Quince');
  await calls.ask('Lead', callTool('request_shutdown', { member: 'Ann' }));
  await team.tab('Ann').getByRole('img', { name: 'dormant' }).waitFor();
  await team.pane('Ann').getByTestId('acp-model-selector').click();
  await team.tab('Ann').getByRole('img', { name: 'idle' }).waitFor();
  await team.input('Lead').click();

  await team
    .pane('Ann')
    .getByText('Quince', { exact: true })
    .dblclick({ position: { x: 8, y: 8 } });
  await team.tab('Lead').and(page.locator('[data-active="true"]')).waitFor();
  await calls.ask('Lead', 'slow 400 2');
  await calls.ask('Lead', 'wait 300 ; say Done');
  await team.said('Lead', 'Done');
  await page.getByTestId('selection-reply-toolbar').getByRole('button', { name: 'Reply' }).click();
  await team.input('Ann').and(page.locator(':focus')).waitFor();
  await team.tab('Ann').and(page.locator('[data-active="true"]')).waitFor();
});

test('a suggestion and a search hit lead to their member, and an archived team says that it is archived', async () => {
  await using app = await startApplication();
  const { page } = app;
  const { id } = (await registerScriptedAgent(app.backend, ['--http'])).assistant;
  const record = await createTeam(app.backend, { Lead: id, Ann: id });
  const team = driveTeamPage(app);
  await app.visit(`/team/${record.id}`);
  await team.input('Ann').click();
  await team.pane('Lead').getByText('Organize a debate').click();
  await team.input('Lead').and(page.locator(':focus')).waitFor();

  await driveTeam(app.backend, record).ask('Ann', 'think Quince');
  await page.getByTestId('team-view-toggle').getByRole('button', { name: 'Board' }).click();

  await page.keyboard.press('Control+Shift+F');
  await page.getByRole('dialog').locator('input').fill('think Quince');
  await page.getByRole('dialog').getByText('Crew - Ann').first().click();
  await team.said('Ann', 'think Quince');
  await team.tab('Ann').and(page.locator('[data-active="true"]')).waitFor();
  assert.equal(app.currentRoute(), `/team/${record.id}`);

  await app.backend.call('POST', `/api/sidebar/team/${record.id}/archive`);
  await page.getByText('Team archived').waitFor();
  await app.backend.call('POST', `/api/sidebar/team/${record.id}/unarchive`);
  await team.tab('Ann').waitFor();
  await app.backend.call('POST', `/api/sidebar/team/${record.id}/archive`);
  await page.getByText('Team archived').waitFor();
  await app.visit(`/conversation/${record.assistants[1]?.conversation_id}`);
  await page.locator('main').getByText('think Quince').waitFor();
});

test('a team that changed while another page was open is up to date, however soon one is back', async () => {
  await using app = await startApplication();
  const { id } = (await registerScriptedAgent(app.backend, ['--http'])).assistant;
  const [record, chat] = [await createTeam(app.backend, { Lead: id }), await createConversation(app.backend)];
  const rename = (name: string) => app.backend.call('PATCH', `/api/teams/${record.id}/name`, { name });
  const title = (name: string) => app.page.locator('main').getByRole('heading', { name });
  await app.visit(`/team/${record.id}`);
  await driveTeamPage(app).waitUntilReady();
  await rename('Before');
  await title('Before').waitFor();
  await app.visit(`/conversation/${chat.id}`);
  await title('Before').waitFor({ state: 'detached' });
  await rename('After');
  await app.visit(`/team/${record.id}`);
  await title('After').waitFor();
});
