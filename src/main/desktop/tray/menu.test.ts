/*
 * Checks the tray menu as a plain list of items, with real translations and actions that do
 * nothing. Separators are left out before comparing, so positions count only the entries with a
 * label.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { switchLanguage } from '../../base/language/translator.ts';
import { buildTrayContextMenu, type TrayContent } from './menu.ts';

/**
 * Gives no `checkUpdate`, so that entry is missing from the items.
 */
async function buildItems(recentChats: TrayContent['recentChats'], language: string, openChat = (_id: string) => {}) {
  const nothing = () => {};
  const actions = {
    show: nothing,
    hide: nothing,
    newChat: nothing,
    pauseAll: nothing,
    showPet: nothing,
    resizePet: nothing,
    restart: nothing,
    quit: nothing,
  };
  const menu = buildTrayContextMenu(
    { recentChats, runningCount: 2 },
    { ...actions, openChat },
    await switchLanguage(language),
  );
  return menu.filter((item) => item.type !== 'separator');
}

test('recent chats have short titles and open their own conversation', async () => {
  const opened: string[] = [];
  // The first name has 21 code points, one over the limit, and the emoji is the twentieth, so it
  // must survive whole.
  const chats = [
    { id: 'a', name: `${'x'.repeat(19)}🙂y` },
    { id: 'b', name: '' },
  ];
  const items = await buildItems(chats, 'en-GB', (id) => opened.push(id));
  assert.deepEqual(
    items.slice(3, 7).map((item) => item.label),
    ['Recent Chats', `${'x'.repeat(19)}🙂...`, 'Untitled', 'Running Tasks: 2'],
  );
  // Three window and chat entries, the heading and chat "a" come before it, so index 5 is chat
  // "b".
  items[5]?.onClick?.();
  assert.deepEqual(opened, ['b']);
});

test('the menu speaks the chosen language and has no block of chats without any', async () => {
  const labels = (await buildItems([], 'de')).map((item) => item.label);
  assert.equal(labels.length, 8);
  assert.equal(labels.at(-1), 'Beenden');
});
