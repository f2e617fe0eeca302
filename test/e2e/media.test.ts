import assert from 'node:assert/strict';
import { chmodSync, globSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { McpServer } from '../../src/common/records/mcp.ts';
import type { MediaJob } from '../../src/common/records/media.ts';
import { connectMcpServer } from '../../src/kestcore/data/mcp/service.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { callHost } from '../support/host-calls.ts';
import { chooseMediaAssistant } from '../support/media-page.ts';
import { createPng, MEDIA_KEY, startMediaService } from '../support/media-service.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const jobsIn = (page: Page, status: string) => page.locator(`[data-testid="media-job"][data-status="${status}"]`);

async function generate(page: Page, prompt: string): Promise<void> {
  await page.getByTestId('media-options').waitFor();
  await page.getByTestId('media-prompt').fill(prompt);
  await page.keyboard.press('Enter');
}

/** A file dialog in which the person always chooses this path. */
function fakeDialog(folder: string, chosen: string): NodeJS.ProcessEnv {
  writeFiles(folder, { 'bin/zenity': `#!/bin/sh\necho '${chosen}'\n` });
  chmodSync(join(folder, 'bin/zenity'), 0o755);
  return { PATH: `${join(folder, 'bin')}:${process.env.PATH}`, DISPLAY: ':0' };
}

test('a user adds a model, makes three pictures, looks at one, saves them and edits from one', async () => {
  using folder = createTemporaryFolder();
  using service = await startMediaService();
  const saved = join(folder.path, 'saved');
  mkdirSync(saved);
  await using app = await startApplication({ env: fakeDialog(folder.path, saved) });
  const { page } = app;
  await page.setViewportSize({ width: 1200, height: 900 });

  await chooseMediaAssistant(app.page, 'image-studio');
  await page.getByTestId('media-prompt').fill('A lighthouse');
  await page.getByRole('button', { name: 'Configure image / video models' }).click();
  await page.getByRole('button', { name: 'Add model' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('API URL').fill(service.baseUrl);
  await dialog.getByLabel('API key').fill(MEDIA_KEY);
  for (const platform of ['Volcengine · Doubao', 'Custom / compatible relay']) {
    await dialog.getByLabel('Platform').click();
    await page.locator('.ant-select-dropdown:visible').getByTitle(platform).click();
  }
  await dialog.getByRole('button', { name: 'Fetch models' }).click();
  await page.getByTitle('painter').click();
  await dialog.getByRole('button', { name: 'Save' }).click();
  await page.getByRole('region', { name: 'painter' }).getByText('Configured').waitFor();
  assert.ok(!JSON.stringify(await callHost(page, 'media.profiles')).includes(MEDIA_KEY));

  await app.visit('/guid');
  const prompt = page.getByTestId('media-prompt');
  assert.equal(await prompt.inputValue(), 'A lighthouse');
  await page.getByRole('button', { name: 'in watercolor' }).click();
  await waitFor('the example', async () => (await prompt.inputValue()).includes('watercolor'));
  await page.getByRole('button', { name: 'Bring it back' }).click();
  await waitFor('the own words', async () => (await prompt.inputValue()) === 'A lighthouse');
  await page.getByTestId('media-options').click();
  await page.getByRole('group', { name: 'Quantity' }).getByRole('button', { name: '3' }).click();
  await page.getByRole('button', { name: '4:3' }).click();
  await page.keyboard.press('Escape');
  const arrival = Promise.withResolvers<void>();
  service.state.hold = arrival.promise;
  await generate(page, 'A lighthouse');
  await jobsIn(page, 'running').locator('[data-state="pending"]').nth(2).waitFor();
  arrival.resolve();
  const pictures = jobsIn(page, 'completed').getByRole('button', { name: 'A lighthouse' });
  await pictures.nth(2).waitFor();

  for (const count of [3, 6]) {
    await page.getByRole('button', { name: 'Save all…' }).click();
    await waitFor('the copies', () => readdirSync(saved).length === count);
  }
  assert.equal(readdirSync(saved).filter((name) => name.endsWith(' (1).png')).length, 3);

  await pictures.first().click();
  const gallery = page.getByTestId('image-gallery');
  await gallery.getByText('1 / 3').waitFor();
  await page.keyboard.press('ArrowLeft');
  await gallery.getByText('3 / 3').waitFor();
  await gallery.getByRole('button', { name: 'Zoom in' }).click();
  await gallery.getByText('125%').waitFor();
  await gallery.getByRole('button', { name: 'Reference' }).click();
  await gallery.waitFor({ state: 'detached' });
  await page.getByTestId('media-prompt').pressSequentially('At night: @');
  await page.keyboard.press('Enter');
  await page.getByTestId('media-composer').getByRole('button', { name: 'Reference', exact: true }).click();
  await page.getByRole('option', { name: 'Image1' }).click();
  await page.keyboard.press('Enter');
  await jobsIn(page, 'completed').getByText('At night: @Image1 @Image1').waitFor();
  assert.equal(service.orders.at(-1)?.path, '/v1/images/edits');

  service.state.intercept = (_, response) =>
    Boolean(response.writeHead(400).end('{"error":{"message":"Not allowed"}}'));
  await jobsIn(page, 'completed').getByRole('button', { name: 'Reference' }).first().click();
  await generate(page, 'Something else');
  await jobsIn(page, 'failed').getByText('The service answered 400: Not allowed').waitFor();
  await prompt.fill('By day');
  await jobsIn(page, 'failed').getByRole('button', { name: 'Edit and send again' }).dblclick();
  assert.equal(await prompt.inputValue(), 'Something else\n\nBy day');
  await page.getByTestId('media-composer').getByRole('button', { name: 'Image1', exact: true }).waitFor();

  await jobsIn(page, 'completed').getByRole('button', { name: 'Add to canvas' }).first().click();
  const canvas = page.frameLocator('iframe[title="Canvas"]');
  const paper = canvas.locator('canvas.interactive');
  await paper.waitFor();
  await paper.click({ button: 'right' });
  await canvas.getByText('Unlock', { exact: true }).click();
  await paper.click();
  await page.keyboard.press('Control+c');
  await canvas.getByRole('button', { name: 'Back to my canvases' }).click();
  await canvas.getByText('A lighthouse').waitFor();

  // A copy elsewhere is a picture of its own, and would be blank without its file.
  await canvas.getByRole('button', { name: 'New canvas' }).click();
  await paper.click();
  await page.keyboard.press('Control+v');
  const [address] = ((await page.locator('iframe[title="Canvas"]').getAttribute('src')) ?? '').split('#');
  await waitFor('the copy to be stored', async () => {
    const [{ id }] = await (await fetch(`${address}api/canvases`)).json();
    const { scene } = await (await fetch(`${address}api/canvases/${id}`)).json();
    return scene?.elements[0]?.fileId in (scene?.files ?? {});
  });
});

test('a video and a picture outlive a crash of the host and come by themselves, ordered once, and the video plays', async () => {
  using folder = createTemporaryFolder();
  using service = await startMediaService();
  const pictureDone = Promise.withResolvers<void>();
  let pictureRoute: string;
  let route: string;
  {
    await using app = await startApplication({ userDataDir: folder.path });
    service.state.video = Uint8Array.from(await app.page.evaluate(recordVideo));
    // Both before the window asks, which keeps the answer for a moment.
    for (const kind of ['video', 'image'] as const) {
      await callHost(app.page, 'media.saveProfile', service.profile(kind));
    }
    await chooseMediaAssistant(app.page, 'video-studio');
    await generate(app.page, 'Waves');
    await jobsIn(app.page, 'running').waitFor();
    await waitFor('a poll', () => service.state.polls > 0);
    route = app.currentRoute();

    service.state.hold = pictureDone.promise;
    await chooseMediaAssistant(app.page, 'image-studio');
    await generate(app.page, 'A lighthouse');
    await waitFor('the order of the picture', () => service.orders.length === 2);
    pictureRoute = app.currentRoute();
    await app.stop('SIGKILL');
    pictureDone.resolve();
  }

  await using app = await startApplication({ userDataDir: folder.path });
  const { page } = app;
  await app.visit(route);
  await jobsIn(page, 'running').getByRole('button', { name: 'Stop waiting' }).click();
  await jobsIn(page, 'interrupted').waitFor();
  service.state.taskStatus = 'succeeded';
  await page.getByRole('button', { name: 'Resume' }).click();
  const video = jobsIn(page, 'completed').locator('video');
  await video.evaluate((element: HTMLVideoElement) => Object.assign(element, { muted: true }).play());
  await waitFor('it to play', () => video.evaluate((element: HTMLVideoElement) => element.currentTime > 0));

  await app.visit(pictureRoute);
  await jobsIn(page, 'completed').getByRole('button', { name: 'A lighthouse' }).waitFor();
  assert.equal(service.orders.length, 2);
});

async function recordVideo(): Promise<number[]> {
  const canvas = Object.assign(document.createElement('canvas'), { width: 160, height: 90 });
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => data.size > 0 && pieces.push(data);
  recorder.start(100);
  for (let x = 0; pieces.length < 5; x += 1) {
    canvas.getContext('2d')?.fillRect(x % 160, x % 90, 8, 8);
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
  recorder.stop();
  return [...new Uint8Array(await new Blob(pieces).arrayBuffer())];
}

test('the words for a picture outlive new ones, though the page was reloaded before it knew of their chat', async () => {
  using service = await startMediaService();
  await using app = await startApplication();
  const { page } = app;
  const prompt = page.getByTestId('media-prompt');
  await callHost(page, 'media.saveProfile', service.profile('image'));
  await chooseMediaAssistant(page, 'image-studio');
  const isMade = Promise.withResolvers<void>();
  await page.route('**/api/conversations', async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    await app.backend.call('POST', '/api/conversations', route.request().postDataJSON());
    isMade.resolve();
  });
  await generate(page, 'A heron');
  await isMade.promise;
  await page.reload();
  await page.unroute('**/api/conversations');
  for (const words of ['A text between', '']) {
    await chooseMediaAssistant(page, 'image-studio');
    await waitFor('an empty composer', async () => (await prompt.inputValue()) === '');
    await prompt.fill(words);
  }
  await page.locator('.orvel-history-row', { hasText: 'A heron' }).click();
  await waitFor('the words', async () => (await prompt.inputValue()) === 'A heron');
});

test('an agent makes a picture with the tools, which nobody gets without the token', async () => {
  using service = await startMediaService();
  using stub = await startProviderStub({
    respond({ body: { messages = [], tools = [] } }) {
      const call = (tool: string, input: object) => {
        const name = tools.find((each) => each.function.name.includes(tool))?.function.name ?? tool;
        return { toolCalls: [{ name, input }] };
      };
      const last = messages.at(-1);
      if (last?.role !== 'tool') return call('generate_media', { prompt: 'A cat' });
      const { id, status, next } = JSON.parse(String(last.content));
      return status === 'completed' ? { text: next.split('\n')[1] } : call('get_media_task', { id });
    },
  });
  await using app = await startApplication();
  const { page } = app;
  const [listenerFile = ''] = globSync(`${app.userDataDir}/**/mcp-listener.json`);
  const { url, token } = JSON.parse(readFileSync(listenerFile, 'utf8'));
  assert.equal(statSync(listenerFile).mode & 0o077, 0);
  assert.equal((await fetch(url, { method: 'POST', body: '{}' })).status, 401);
  assert.ok(!JSON.stringify(await app.backend.call('GET', '/api/mcp/servers')).includes(token));

  await app.backend.call('POST', '/api/providers', stub.provider);
  await callHost(page, 'media.saveProfile', service.profile('image'));
  await page.reload();
  await page.getByRole('button', { name: STUB_MODEL }).waitFor();
  await page.getByTestId('guid-input').fill('Draw a cat');
  await page.keyboard.press('Enter');
  const { messages } = driveChatPage(app);
  const picture = messages.locator('img.markdown-image');
  const order = messages.getByTestId('message-permission-card').filter({ hasText: 'Order a picture' });
  await order.getByText('A cat', { exact: true }).waitFor();
  // Only the order is asked for, and not the look at what is paid for.
  await order.getByRole('button', { name: 'Yes, allow once' }).click();
  await picture.waitFor({ timeout: 60_000 });
  await waitFor('it to be drawn', () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth === 640));
});

test('at a start, the built-in image server follows the chosen model, and the jobs of agents get cards', async () => {
  using folder = createTemporaryFolder();
  using service = await startMediaService();
  const image = createPng(320, 240);
  const images = [{ image_url: { url: `data:image/png;base64,${image.toString('base64')}` } }];
  service.state.intercept = (_, response) =>
    Boolean(response.end(JSON.stringify({ choices: [{ message: { images } }] })));
  writeFiles(folder.path, { 'cat.png': image });
  let conversationId: string;
  {
    await using app = await startApplication({ userDataDir: folder.path });
    const provider = {
      id: 'p',
      platform: 'custom',
      name: 'P',
      base_url: service.baseUrl,
      api_key: MEDIA_KEY,
      models: ['m'],
    };
    await app.backend.call('POST', '/api/providers', provider);
    await app.backend.call('PUT', '/api/settings/client', {
      'tools.imageGenerationModel': { id: 'p', use_model: 'm', switch: true },
    });
    const chat = driveChatPage(app);
    conversationId = (await chat.create('generated-kestrix')).id;
    await app.backend.call('POST', `/api/conversations/${conversationId}/messages`, { content: 'Draw' });
  }
  const results = [{ path: join(folder.path, 'cat.png'), mime: 'image/png' }];
  const wish = { kind: 'image', profileId: 'p', model: 'm', prompt: 'A cat', ratio: '4:3', count: 2 } as const;
  const job: MediaJob = { ...wish, id: 'j', conversationId, createdAt: Date.now(), status: 'running', results };
  const [studioFolder = ''] = globSync(`${folder.path}/*/media-studio`);
  const stored = { ...job, managedBinding: { runId: 'run' }, options: { files: [] }, orders: [] };
  writeFileSync(join(studioFolder, 'jobs.json'), JSON.stringify([stored]));

  await using app = await startApplication({ userDataDir: folder.path });
  await app.visit(`/conversation/${conversationId}`);
  const card = app.page.locator('[data-media-job-status="interrupted"]');
  await card.getByRole('img', { name: 'A cat' }).waitFor();
  await card.getByText('Interrupted').waitFor();

  const servers = await app.backend.call<McpServer[]>('GET', '/api/mcp/servers');
  const { transport, enabled } = servers.find(({ name }) => name === 'kestui-image-generation') ?? assert.fail();
  assert.ok(transport.type === 'stdio' && !enabled);
  assert.match(app.getOutput(), /image MCP env resolved via provider-id.*api key present: yes/);
  assert.ok(!(app.getOutput() + JSON.stringify(servers)).includes(MEDIA_KEY));
  const env = { KESTUI_IMAGE_BASE_URL: service.baseUrl, KESTUI_IMAGE_API_KEY: MEDIA_KEY, KESTUI_IMAGE_MODEL: 'm' };
  const { client } = await connectMcpServer({ ...transport, env }, AbortSignal.timeout(60_000), folder.path);
  await client.callTool({ name: 'generate_image', arguments: { prompt: 'A cat' } }).finally(() => client.close());
  assert.deepEqual(
    globSync(`${folder.path}/image-*.png`).map((path) => readFileSync(path)),
    [image],
  );
});
