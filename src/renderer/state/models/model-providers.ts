import { useMemo } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getPrimaryModels, selectChatProviders } from '../../../common/models/capabilities.ts';
import type { ModelSelection } from '../../../common/records/model.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';

export const PROVIDERS_KEY = 'providers';

/** A provider with one of its models. */
export type ProviderModel = ModelSelection & Pick<ModelProvider, 'model_protocols' | 'model_settings'>;

export function useProvidersQuery() {
  const options = { revalidateOnFocus: false, revalidateOnReconnect: false, shouldRetryOnError: false };
  return useSWR<ModelProvider[], unknown>(
    PROVIDERS_KEY,
    async () => (await ipcBridge.mode.listProviders.invoke()) ?? [],
    options,
  );
}

/** Whether a model that was chosen before has lost its provider. Not known until the providers are. */
export function isProviderLost(providers: readonly ModelProvider[] | undefined, providerId: string): boolean {
  return providers?.every(({ id, enabled }) => id !== providerId || enabled === false) ?? false;
}

/** The providers that can serve a chat. Empty until `isReady`. */
export function useModelProviderList() {
  const { data, error, isValidating, mutate } = useProvidersQuery();
  const providers = useMemo(() => selectChatProviders(data ?? []), [data]);
  // An empty list from the cache says nothing while a new one is on its way: a model may just have been added.
  const isLoading = providers.length === 0 && (isValidating || (!data && !error));
  return {
    providers,
    getAvailableModels: getPrimaryModels,
    isLoading,
    isReady: !isLoading && data !== undefined,
    error,
    retry: () => void mutate(),
  };
}
