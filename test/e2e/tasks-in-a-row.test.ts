import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { ChatMessage } from '../../src/common/records/message.ts';
import { startApplication } from '../support/application.ts';
import { createConversation, listConversations } from '../support/conversations.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
const { page, backend } = app;
const browser = await page.context().newCDPSession(page);
after(() => app.stop());

/** As a person's, the keys do not wait until the window has dealt with the ones before. */
function pressKey(key: string, modifiers = 0): void {
  const text = key === 'Enter' ? '\r' : key;
  const event = { key, text: modifiers ? undefined : text, modifiers, windowsVirtualKeyCode: toKeyCode(key) };
  void browser.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event });
  void browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event, text: undefined });
}

const toKeyCode = (key: string) => (key === 'Enter' ? 13 : key.toUpperCase().charCodeAt(0));

const CONTROL = 2;
const startNewChat = () => pressKey('t', CONTROL);
/** The ways on to the next task. */
const WAYS_ON = [
  startNewChat,
  () => page.getByRole('button', { name: 'New Chat', exact: true }).click(),
  async () => {
    await page.locator('.orvel-history-row', { hasText: 'Elsewhere' }).click();
    startNewChat();
  },
];

/** What the person has sent, each chat in a line. */
async function readTasks(): Promise<string[]> {
  const { items } = await listConversations(backend);
  const chats = items.filter(({ name }) => name !== 'Elsewhere');
  return Promise.all(
    chats.map(async ({ id }) => {
      const rows = await backend.call<{ items: ChatMessage[] }>('GET', `/api/conversations/${id}/messages?limit=50`);
      return rows.items
        .flatMap((row) => (row.type === 'text' && row.position === 'right' ? row.content.content : []))
        .join(' | ');
    }),
  );
}

test('tasks that are handed out in haste each get a chat of their own, and none loses a word', async () => {
  const { assistant } = await registerScriptedAgent(backend);
  await backend.call('PUT', '/api/settings/client', { 'guid.lastAssistantId': assistant.id });
  await createConversation(backend, { name: 'Elsewhere', assistant: { id: assistant.id } });
  await page.reload();
  await page.getByRole('button', { name: assistant.name, pressed: true }).waitFor();
  let lateMs = 0;
  await page.route('**/api/**', (route) => delay(lateMs).then(() => route.continue()));
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 6 });

  const tasks = Array.from('abcdefghijkl', (letter) => `say task ${letter} to the end`);
  for (const [index, task] of tasks.entries()) {
    lateMs = index % 4 < 2 ? 0 : 500;
    for (const key of task) {
      pressKey(key);
      await delay(index % 2 ? 90 : 15);
    }
    pressKey('Enter');
    await delay(index * 109);
    await WAYS_ON[index % WAYS_ON.length]?.();
  }
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await waitFor('the tasks', async () => (await readTasks()).join().length >= tasks.join().length).catch(() => {});
  assert.deepEqual((await readTasks()).sort(), tasks);
});
