import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { rereadClientSettings } from '../../state/settings/client-setting.ts';

/** Settles either way: without the client settings the window runs on defaults until a later load succeeds. */
export async function initializeConfig(): Promise<void> {
  try {
    await configService.initialize();
  } catch (error) {
    console.error('Failed to initialize config:', error);
  }
}

/** Keeps this window's copy in step with the other windows, also after a time without a line. */
export function followClientSettings(): () => void {
  async function reread(keys?: readonly string[]): Promise<void> {
    try {
      await configService.initialize();
      await rereadClientSettings(keys);
    } catch (error) {
      console.error('Failed to reread the client settings:', error);
    }
  }

  const stopChanges = ipcBridge.systemSettings.clientChanged.on(({ keys }) => void reread(keys));
  const stopReconnects = ipcBridge.realtime.reconnected.on(() => void reread());
  return () => {
    stopChanges();
    stopReconnects();
  };
}
