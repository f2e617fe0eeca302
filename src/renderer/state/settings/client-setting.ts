import { useCallback, useSyncExternalStore } from 'react';
import { CLIENT_SETTINGS_PATH, configService } from '../../../common/backend-client/config-service.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { isRecord } from '../../../common/values.ts';

export function useClientSetting(key: string): unknown {
  const subscribe = useCallback((listener: () => void) => configService.subscribe(key, listener), [key]);
  return useSyncExternalStore(subscribe, () => configService.get(key));
}

/** Asks the backend, since another window may have changed it. */
export async function getClientSetting(key: string): Promise<unknown> {
  const settings = await httpRequest('GET', `${CLIENT_SETTINGS_PATH}?keys=${encodeURIComponent(key)}`);
  return isRecord(settings) ? settings[key] : undefined;
}

/** Shows the value at once, and puts the old one back when the backend does not take it. */
export async function storeClientSetting(key: string, value: unknown): Promise<void> {
  const previous = configService.get(key);
  try {
    await configService.set(key, value);
  } catch (error) {
    if (configService.get(key) === value) configService.setLocal(key, previous);
    throw error;
  }
}
