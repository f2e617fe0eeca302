/*
 * Loads the extensions' settings tabs through SWR, whose fixed key lets callers share one cached
 * answer; failures are logged.
 */
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';

export function useExtensionSettingsTabs() {
  const onError = (error: unknown) => console.error('Failed to load the settings tabs of extensions:', error);
  return useSWR('extensions.settings-tabs', () => ipcBridge.extensions.getSettingsTabs.invoke(), { onError });
}
