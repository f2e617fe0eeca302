/*
 * Builds the tray menu as data from the chats, the running count and the actions. It keeps no
 * state and calls no action itself, so the same input gives an equal menu and the caller can
 * compare two of them.
 */
import type { TFunction } from 'i18next';
import { PET_SIZES } from '../../../common/pet.ts';
import type { MenuItem } from '../../../runtime/index.ts';

const TITLE_LENGTH = 20;
const SEPARATOR: MenuItem = { type: 'separator' };

export interface TrayContent {
  /**
   * Shown in the given order and without a limit here; a name may be empty.
   */
  recentChats: { id: string; name: string }[];
  runningCount: number;
}

export interface TrayActions {
  show(): void;
  hide(): void;
  newChat(): void;
  openChat(id: string): void;
  pauseAll(): void;
  showPet(): void;
  resizePet(px: number): void;
  /** Left out when there is no feed to ask. */
  checkUpdate?(): void;
  restart(): void;
  quit(): void;
}

/**
 * The blocks for recent chats and the update check bring their own separator, so leaving one out
 * does not put two separators side by side.
 */
export function buildTrayContextMenu(
  { recentChats, runningCount }: TrayContent,
  actions: TrayActions,
  t: TFunction,
): MenuItem[] {
  const chats = recentChats.map(({ id, name }) => ({
    label: shorten(name || t('common.tray.untitled')),
    onClick: () => actions.openChat(id),
  }));
  return [
    { label: t('common.tray.showWindow'), onClick: actions.show },
    { label: t('common.tray.closeToTray'), onClick: actions.hide },
    SEPARATOR,
    { label: t('common.tray.newChat'), onClick: actions.newChat },
    ...(chats.length > 0 ? [SEPARATOR, { label: t('common.tray.recentChats'), isDisabled: true }, ...chats] : []),
    SEPARATOR,
    { label: `${t('common.tray.runningTasks')}: ${runningCount}`, isDisabled: true },
    { label: t('common.tray.pauseAll'), onClick: actions.pauseAll },
    SEPARATOR,
    {
      label: `🐾 ${t('pet.desktopPet')}`,
      submenu: [
        { label: t('pet.showHide'), onClick: actions.showPet },
        SEPARATOR,
        ...PET_SIZES.map(({ px, label }) => ({ label: t(label, { px }), onClick: () => actions.resizePet(px) })),
      ],
    },
    SEPARATOR,
    ...(actions.checkUpdate ? [{ label: t('common.tray.checkUpdate'), onClick: actions.checkUpdate }, SEPARATOR] : []),
    { label: t('common.tray.restart'), onClick: actions.restart },
    SEPARATOR,
    { label: t('common.tray.quit'), onClick: actions.quit },
  ];
}

/**
 * Exactly 20 characters stay as they are; 21 become the first 20 and three dots, so a label can
 * reach 23.
 */
function shorten(title: string): string {
  // By code points: half an emoji is not valid text, which a menu service may refuse.
  const characters = [...title];
  return characters.length > TITLE_LENGTH ? `${characters.slice(0, TITLE_LENGTH).join('')}...` : title;
}
