import type { Tray, TrayOptions } from '../types.ts';

/** Undefined when the desktop has no tray. */
export async function startTray(options: TrayOptions): Promise<Tray | undefined> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') {
    return (await import('./status-notifier.ts')).startStatusNotifier(options);
  }
  const { getTrayCommand } = await (process.platform === 'darwin' ? import('./mac.ts') : import('./windows.ts'));
  return (await import('./helper.ts')).startTrayHelper(getTrayCommand(options), options);
}
