import { bridge } from '../bridge/bridge.ts';
import { type BridgeProvider, holdUntilHeard } from '../bridge/endpoints.ts';
import { getHostApi } from '../host-interface.ts';
import type { DeepLinkPayload, DesktopNotification, OpenDialogOptions } from '../records/application.ts';
import type { ThemeRecord } from '../records/theme.ts';
import { errorMessage } from '../values.ts';

const { buildProvider, buildEmitter } = bridge;

/** Answers the chosen paths; none when the person cancelled. */
type ShowOpen = BridgeProvider<string[] | undefined, OpenDialogOptions>;

/** The host's failure on a desktop without a dialog program; the page's own picker serves then. */
export const NO_NATIVE_DIALOG = 'This desktop has no file dialog';

const nativeShowOpen: ShowOpen = buildProvider('show-open');
let webShowOpenHandler: ShowOpen['invoke'] | undefined;

/** Gives a page in a browser its own picker, since the host's dialog would open on another screen. */
export function registerWebShowOpenHandler(handler: ShowOpen['invoke']): void {
  webShowOpenHandler = handler;
}

const showOpen: ShowOpen = {
  provider: nativeShowOpen.provider,
  async invoke(options) {
    if (webShowOpenHandler && !getHostApi()) return webShowOpenHandler(options);
    try {
      return await nativeShowOpen.invoke(options);
    } catch (error) {
      if (webShowOpenHandler && errorMessage(error) === NO_NATIVE_DIALOG) return webShowOpenHandler(options);
      throw error;
    }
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
  clicked: buildEmitter<{ conversation_id?: string }>('notification.clicked'),
};
