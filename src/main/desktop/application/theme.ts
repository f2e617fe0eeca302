import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ThemeRecord } from '../../../common/records/theme.ts';

/** Passes the theme that one window chose on to all, and keeps it for those that open later. */
export function provideThemeRelay(): void {
  let activeTheme: ThemeRecord | null = null;
  ipcBridge.theme.requestCurrent.provider(() => activeTheme);
  ipcBridge.theme.setActive.provider((theme) => {
    activeTheme = theme;
    ipcBridge.theme.changed.emit(theme);
  });
}
