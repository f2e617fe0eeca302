import { useCallback, useSyncExternalStore } from 'react';
import { configService } from '../../../common/backend-client/config-service.ts';

export function useClientSetting(key: string): unknown {
  const subscribe = useCallback((listener: () => void) => configService.subscribe(key, listener), [key]);
  return useSyncExternalStore(subscribe, () => configService.get(key));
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
