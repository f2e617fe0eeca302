import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { type ApplicationOptions, startApplication, type TestApplication } from './application.ts';
import { driveChatPage } from './chat-page.ts';
import { type ProviderStub, STUB_KEY, STUB_MODEL, startProviderStub } from './provider-stub.ts';
import { createTemporaryFolder } from './temporary-folder.ts';

const QUESTION = 'How do I add two numbers?';
const CODE = 'const sum = 20 + 22;';
const ANSWER = ['Like this:\n\n```js\n', CODE, '\n```\n\n| Term | Value |\n|---|---|\n', '| sum | 42 |\n\nSaving it.'];

/** Nothing here goes through the backend's API: only what a new user can click and type. */
export async function walkNewUsersRoad(options: ApplicationOptions = {}): Promise<void> {
  using folder = createTemporaryFolder();
  using stub = await startProviderStub();
  const readSavedFiles = () => globSync(`${folder.path}/**/sum.js`).map((path) => readFileSync(path, 'utf8'));

  {
    await using app = await startApplication({ ...options, userDataDir: folder.path });
    const { page } = app;
    const chat = driveChatPage(app);
    const pageErrors: Error[] = [];
    page.on('pageerror', (error) => pageErrors.push(error));
    await page.setViewportSize({ width: 1200, height: 900 });

    await page.getByRole('status').filter({ hasText: 'No model configured' }).getByRole('button').click();
    await addProvider(app, stub);
    await page.getByText('Back to Chat').click();
    await page.getByRole('button', { name: STUB_MODEL }).waitFor();

    const rest = Promise.withResolvers<void>();
    const write = { name: 'WriteFile', input: { path: 'sum.js', content: CODE } };
    stub.reply({ text: ANSWER, pieceDelayMs: 20, holdUntil: rest.promise, toolCalls: [write] }, { text: 'Saved.' });
    await page.getByTestId('guid-input').fill(QUESTION);
    await page.keyboard.press('Enter');

    // The provider has not ended its answer yet, so all of this was streamed.
    await waitForAnswer(app);
    await chat.stopButton.waitFor();
    rest.resolve();

    const allow = chat.messages.getByRole('button', { name: /allow once/i });
    await allow.waitFor();
    assert.deepEqual(readSavedFiles(), []);
    await allow.click();
    await chat.messages.getByText('Saved.').waitFor();
    await chat.waitUntilIdle();
    assert.deepEqual(readSavedFiles(), [CODE]);
    assert.deepEqual(pageErrors, []);
  }

  await using app = await startApplication({ ...options, userDataDir: folder.path });
  const chat = driveChatPage(app);
  await app.page.setViewportSize({ width: 1200, height: 900 });
  await app.page.locator('aside').getByText(QUESTION).click();
  await waitForAnswer(app);
  await chat.messages.getByText('Saved.').waitFor();

  stub.reply({ text: 'With a minus.' });
  await chat.send('And subtract?');
  await chat.messages.getByText('With a minus.').waitFor();
  const request = stub.requests.at(-1);
  assert.equal(request?.key, STUB_KEY);
  assert.match(JSON.stringify(request.body.messages), /add two numbers.*Like this.*sum\.js.*Saved\..*And subtract/);
}

async function addProvider({ page }: TestApplication, stub: ProviderStub): Promise<void> {
  const dialog = page.getByRole('dialog');
  const option = (title: string) => page.locator('.ant-select-dropdown:visible').getByTitle(title, { exact: true });
  await dialog.getByLabel('Model Platform').click();
  await option('Custom (OpenAI Compatible)').click();
  await dialog.getByLabel('API Endpoint').fill(stub.baseUrl);
  await dialog.getByLabel('API Key').fill(STUB_KEY);
  await dialog.getByLabel('Model Name').click();
  await option(STUB_MODEL).click();
  await dialog.getByRole('button', { name: 'Save', exact: true }).click();
  await dialog.waitFor({ state: 'detached' });
}

async function waitForAnswer(app: TestApplication): Promise<void> {
  const { messages } = driveChatPage(app);
  await messages.getByText(QUESTION).waitFor();
  await messages.locator('code', { hasText: CODE }).waitFor();
  await messages.getByRole('cell', { name: '42' }).waitFor();
}
