import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { imageSize } from 'image-size';
import type { Artifact } from '../../src/common/records/artifact.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { t } from '../support/english.ts';
import { createPng } from '../support/media-service.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
const stub = await startProviderStub();
after(() => app.stop().then(stub[Symbol.dispose]));
const { page, backend } = app;
const chat = driveChatPage(app);
await backend.call('POST', '/api/providers', { ...stub.provider, id: 'stub' });
const canvas = page.frameLocator('iframe[title="Canvas"]');
const paper = canvas.locator('canvas.interactive');
const outsideAnswers: string[] = [];
page.on('response', (response) => /^https?:\/\/(?!127\.)/.test(response.url()) && outsideAnswers.push(response.url()));
await page.setViewportSize({ width: 1200, height: 900 });

async function deliver(name: string, content: string | Uint8Array) {
  const { id, extra } = await chat.open('generated-kestrix', {
    model: { provider_id: 'stub', model: STUB_MODEL },
    extra: { session_mode: 'yolo' },
  });
  const workspace = extra.workspace ?? '';
  writeFiles(workspace, { [name]: content });
  stub.reply({ toolCalls: [{ name: 'mcp__orvel__orvel_publish_output', input: { path: name } }] }, { text: 'Here.' });
  await chat.send('Deliver it');
  await chat.messages.getByText('Here.').waitFor();
  await chat.waitUntilIdle();
  const path = `/api/conversations/${id}/artifacts`;
  const read = async () => (await backend.call<Artifact<'deliverable'>[]>('GET', path))[0] ?? assert.fail();
  return { workspace, path, read };
}

async function openInCanvas(): Promise<void> {
  await chat.messages.locator('[data-artifact-id]').first().getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Open in canvas' }).click();
  await paper.waitFor();
}

async function publish(notice: string): Promise<void> {
  await page.getByRole('button', { name: 'Save as a new result version' }).click();
  if (notice !== 'canvasSaveFailed') await chat.messages.waitFor();
  await page
    .getByText(t(`conversation.taskSurface.${notice}`))
    .last()
    .waitFor();
}

async function drawArrow(): Promise<void> {
  await canvas.locator('label:has([data-testid="toolbar-arrow"])').click();
  const { x, y, width, height } = (await paper.boundingBox()) ?? assert.fail();
  await page.mouse.move(x + width / 2 - 60, y + height / 2 - 40);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + 80, y + height / 2 + 40, { steps: 5 });
  await page.mouse.up();
}

test('a delivered picture comes back with an arrow; unchanged it does not, and a conflict keeps the drawing', async () => {
  const { workspace, path, read } = await deliver('photo.png', createPng(800, 600));
  await openInCanvas();
  await publish('canvasUnchanged');
  await openInCanvas();
  await drawArrow();
  await backend.call('PATCH', `${path}/${(await read()).id}`, { status: 'active' });
  await publish('canvasSaveFailed');
  assert.deepEqual(
    readdirSync(workspace).filter((name) => name.endsWith('.png')),
    ['photo.png'],
  );

  await page.getByRole('button', { name: t('conversation.taskSurface.returnToTask') }).click();
  await openInCanvas();
  await publish('canvasPublished');
  await chat.messages.getByText('Version 2').waitFor();
  const [, second] = (await read()).payload.versions;
  assert.deepEqual(imageSize(readFileSync(second?.file_path ?? '')), { width: 800, height: 600, type: 'png' });
});

test('a delivered text is edited on the canvas', async () => {
  const text = `# Plan\n\n${'A line that is much too long for the canvas. '.repeat(6)}\n`;
  const { read } = await deliver('plan.md', text);
  await openInCanvas();
  await paper.dblclick({ position: { x: 400, y: 165 } });
  await page.keyboard.press('Control+End');
  await page.keyboard.type('Done.');
  await page.keyboard.press('Escape');
  await publish('canvasPublished');
  assert.equal(readFileSync((await read()).payload.versions[1]?.file_path ?? '', 'utf8'), `${text}Done.`);
});

/** Who comes back before the last change is stored finds the same canvas open. */
async function leaveCanvas(): Promise<void> {
  await app.visit('/guid');
  await page.locator('iframe').first().waitFor({ state: 'detached' });
}

async function openNewCanvas(): Promise<void> {
  await leaveCanvas();
  await app.visit('/canvas');
  await canvas.getByRole('button', { name: 'New canvas' }).click();
}

test('a canvas of one’s own is saved as it changes, behind a token, with nothing from outside', async () => {
  await app.visit('/canvas');
  await canvas.getByRole('button', { name: 'New canvas' }).dblclick();
  await canvas.getByLabel('Name').fill('Sketch');
  await drawArrow();
  const address = (await page.locator('iframe[title="Canvas"]').getAttribute('src')) ?? '';
  const [{ id }] = await (await fetch(`${address}api/canvases`)).json();
  await waitFor('the arrow to be saved', async () =>
    /"arrow"/.test(await (await fetch(`${address}api/canvases/${id}`)).text()),
  );
  await canvas.getByRole('button', { name: 'Back to my canvases' }).click();
  // The editor, which stays until all is stored, has a "Delete" too.
  await canvas.getByRole('button', { name: /^Sketch/ }).waitFor();
  await canvas.getByRole('button', { name: 'Delete' }).dblclick();
  await canvas.getByRole('button', { name: 'Confirm Delete' }).waitFor();
  await canvas.getByRole('button', { name: /^Sketch/ }).waitFor();
  assert.equal((await fetch(`${address}api/canvases/${id}`)).status, 200);
  assert.equal((await fetch(new URL('/api/canvases', address))).status, 401);
  assert.deepEqual(outsideAnswers, []);
});

test('a large canvas keeps the last change, also when the page is left at once', async () => {
  const address = (await page.locator('iframe[title="Canvas"]').getAttribute('src')) ?? '';
  const [{ id }] = await (await fetch(`${address}api/canvases`)).json();
  const { scene } = await (await fetch(`${address}api/canvases/${id}`)).json();
  scene.elements[0].customData = { note: 'x'.repeat(500_000) };
  await fetch(`${address}api/canvases/${id}`, { method: 'PUT', body: JSON.stringify({ name: 'Large', scene }) });
  await leaveCanvas();
  await app.visit('/canvas');
  await canvas.getByRole('button', { name: /^Large/ }).click();
  await paper.waitFor();
  await canvas.getByLabel('Name').fill('Left at once');
  await app.visit('/guid');
  await waitFor('the name', async () => {
    const [{ name }] = await (await fetch(`${address}api/canvases`)).json();
    return name === 'Left at once';
  });
});

test('a link on a shape leads to the person’s browser, and Escape closes a dialog that has lost the focus', async () => {
  await openNewCanvas();
  await drawArrow();
  await page.keyboard.press('ControlOrMeta+k');
  await canvas.locator('.excalidraw-hyperlinkContainer-input').fill('https://example.com/plan');
  await page.keyboard.press('Enter');
  const session = await page.context().newCDPSession(page);
  await session.send('Page.enable');
  const opened = new Promise((resolve) => session.on('Page.windowOpen', ({ url }) => resolve(url)));
  await canvas.getByRole('link', { name: 'https://example.com/plan' }).click();
  assert.equal(await opened, 'https://example.com/plan');

  await canvas.getByTestId('main-menu-trigger').click();
  await canvas.getByTestId('image-export-button').click();
  const dialog = canvas.locator('[aria-labelledby="dialog-title"]');
  await dialog.waitFor();
  await canvas.locator(':focus').blur();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
});

test('a canvas that is named and left while the drawing tools still load keeps its name', async () => {
  const held = Promise.withResolvers<void>();
  // The tools wait for their texts.
  await page.route('**/assets/en-*.js', (route) => held.promise.then(() => route.continue()));
  await openNewCanvas();
  await canvas.getByLabel('Name').fill('Named early');
  await leaveCanvas();
  held.resolve();
  await app.visit('/canvas');
  await canvas.getByRole('button', { name: /^Named early/ }).waitFor();
  await page.unroute('**/assets/en-*.js');
});

test('a drawing that cannot be stored is still there for who leaves it and comes back', async () => {
  const isChange = (request: { method(): string }) => request.method() === 'PUT';
  await openNewCanvas();
  await page.route('**/api/canvases/*', (route) => (isChange(route.request()) ? route.abort() : route.continue()));
  await canvas.getByLabel('Name').fill('Not yet stored');
  await app.visit('/guid');
  await page.getByText(t('common.canvasReturnFailed')).waitFor();
  await app.visit('/canvas');
  assert.equal(await canvas.getByLabel('Name').inputValue(), 'Not yet stored');
  await page.unroute('**/api/canvases/*');
  await canvas.getByRole('button', { name: 'Back to my canvases' }).click();
  await canvas.getByRole('button', { name: /^Not yet stored/ }).waitFor();
});

test('who comes back to a canvas while its last change is still being stored finds that change', async () => {
  const held = Promise.withResolvers<void>();
  await page.route('**/api/canvases/*', async (route) => {
    if (route.request().method() === 'PUT') await held.promise;
    await route.continue();
  });
  await openNewCanvas();
  await canvas.getByLabel('Name').fill('On its way');
  await app.visit('/guid');
  await page.getByTestId('guid-input').waitFor();
  await app.visit('/canvas');
  assert.equal(await canvas.getByLabel('Name').inputValue(), 'On its way');
  held.resolve();
  await canvas.getByRole('button', { name: 'Back to my canvases' }).click();
  await canvas.getByRole('button', { name: /^On its way/ }).waitFor();
  await page.unroute('**/api/canvases/*');
});
