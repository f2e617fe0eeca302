import type { Tray, TrayOptions } from '../types.ts';

/** Undefined on a desktop that can have no tray. One that may come has `isShown` false until then. */
export async function startTray(options: TrayOptions): Promise<Tray | undefined> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') {
    return (await import('./status-notifier.ts')).startStatusNotifier(options);
  }
  const { getTrayCommand } = await (process.platform === 'darwin' ? import('./mac.ts') : import('./windows.ts'));
  return (await import('./helper.ts')).startTrayHelper(getTrayCommand(options), options);
}
