import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { startTray } from '../../../runtime/index.ts';
import type { BackendEar } from '../../backend/events/events.ts';
import { switchLanguage } from '../../base/language/translator.ts';
import { logFailure } from '../../base/log/failures.ts';
import { installation } from '../../base/platform/installation.ts';
import { buildTrayContextMenu, type TrayActions, type TrayContent } from './menu.ts';

const RECENT_CHAT_COUNT = 5;
/** The beginning and the end of a turn each tell of several changes. */
const GATHER_MS = 250;

export type TrayIcon = NonNullable<Awaited<ReturnType<typeof startTrayIcon>>>;

/** The icon with its menu; nothing on a desktop without a tray. */
export async function startTrayIcon(
  actions: TrayActions & { toggle(): void },
  readLanguage: () => Promise<string>,
  ear: Pick<BackendEar, 'on' | 'onJoined'>,
) {
  const t = await switchLanguage(await readLanguage());
  const tray = await startTray({
    appId: installation.appId,
    iconPath: installation.iconPath,
    tooltip: t('login.brand'),
    onClick: process.platform === 'darwin' ? refresh : actions.toggle,
    onDoubleClick: actions.show,
  });
  if (!tray) return undefined;
  let content: TrayContent = { recentChats: [], runningCount: 0 };
  let shownMenu = '';
  let timer: NodeJS.Timeout | undefined;

  function setMenu(): void {
    const menu = buildTrayContextMenu(content, actions, t);
    // Setting a menu can close it under the pointer. Chats may share a label, so their ids count too.
    const signature = JSON.stringify([menu, content]);
    if (signature !== shownMenu) tray?.setMenu(menu);
    shownMenu = signature;
  }

  function refresh(): void {
    Promise.all([readContent(content), readLanguage().then(switchLanguage)])
      .then(([next]) => {
        content = next;
        setMenu();
      })
      .catch(logFailure('[Tray] Failed to refresh the menu:'));
  }

  // No desktop says reliably that the menu is about to open, so it is kept fresh.
  function refreshSoon(): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      refresh();
    }, GATHER_MS);
  }

  setMenu();
  refresh();
  const stopListening = [
    ear.onJoined(refreshSoon),
    ear.on('conversation.listChanged', refreshSoon),
    ear.on('system-settings:language-changed', refreshSoon),
  ];
  return {
    isShown: () => tray.isShown,
    stop(): Promise<void> {
      for (const stop of stopListening) stop();
      clearTimeout(timer);
      return tray.stop();
    },
  };
}

/** Without a backend the menu has no chats, and keeps the last count. */
async function readContent(last: TrayContent): Promise<TrayContent> {
  const [chats, running] = await Promise.allSettled([
    ipcBridge.database.getUserConversations.invoke({ limit: RECENT_CHAT_COUNT }),
    ipcBridge.conversation.activeCount.invoke(),
  ]);
  const items = chats.status === 'fulfilled' ? chats.value.items : [];
  return {
    recentChats: items.slice(0, RECENT_CHAT_COUNT).map(({ id, name }) => ({ id, name })),
    runningCount: running.status === 'fulfilled' ? running.value : last.runningCount,
  };
}
