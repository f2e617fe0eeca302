import { bridge } from '../bridge/bridge.ts';
import { holdUntilHeard } from '../bridge/endpoints.ts';
import { getHostApi } from '../host-interface.ts';
import type { DeepLinkPayload, DesktopNotification, OpenDialogOptions } from '../records/application.ts';
import type { ThemeRecord } from '../records/theme.ts';

const { buildProvider, buildEmitter } = bridge;

/** Answers the chosen paths; none when the person cancelled. */
type ShowOpen = (options: OpenDialogOptions) => Promise<string[] | undefined>;

/** The host's answer on a desktop without a dialog program; the page's own picker serves then. */
export const NO_NATIVE_DIALOG = 'no-native-dialog';

const nativeShowOpen = buildProvider<string[] | undefined | typeof NO_NATIVE_DIALOG, OpenDialogOptions>('show-open');
let webShowOpenHandler: ShowOpen | undefined;

/** Gives a page in a browser its own picker, since the host's dialog would open on another screen. */
export function registerWebShowOpenHandler(handler: ShowOpen): void {
  webShowOpenHandler = handler;
}

const showOpen = {
  provider: nativeShowOpen.provider,
  async invoke(options: OpenDialogOptions): ReturnType<ShowOpen> {
    if (webShowOpenHandler && !getHostApi()) return webShowOpenHandler(options);
    const answer = await nativeShowOpen.invoke(options);
    if (answer !== NO_NATIVE_DIALOG) return answer;
    if (!webShowOpenHandler) throw new Error('This desktop has no file dialog');
    return webShowOpenHandler(options);
  },
};

export const dialog = { showOpen };

export const deepLink = {
  /** The link that starts the application arrives before the layout listens. */
  received: holdUntilHeard(buildEmitter<DeepLinkPayload>('deep-link.received')),
};

export const windowControls = {
  minimize: buildProvider('window-controls:minimize'),
  maximize: buildProvider('window-controls:maximize'),
  unmaximize: buildProvider('window-controls:unmaximize'),
  close: buildProvider('window-controls:close'),
  isMaximized: buildProvider<boolean>('window-controls:is-maximized'),
  maximizedChanged: buildEmitter<{ is_maximized: boolean }>('window-controls:maximized-changed'),
};

export const theme = {
  changed: buildEmitter<ThemeRecord>('theme:changed'),
  setActive: buildProvider<void, ThemeRecord>('theme:set-active'),
  requestCurrent: buildProvider<ThemeRecord | null>('theme:request-current'),
};

export const notification = {
  show: buildProvider<void, DesktopNotification>('notification.show'),
  /** The click may have opened the window anew, before anything in it listens. */
  clicked: holdUntilHeard(buildEmitter<{ conversation_id?: string }>('notification.clicked')),
};
