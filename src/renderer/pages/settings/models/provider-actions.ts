import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ModelProvider, ModelProviderDraft } from '../../../../common/records/provider.ts';
import { createSerialQueue } from '../../../../common/serial-queue.ts';
import { PROVIDERS_KEY } from '../../../state/models/model-providers.ts';

const { mode, acpConversation } = ipcBridge;

const inTurn = createSerialQueue();

export function addProvider(draft: ModelProviderDraft): Promise<void> {
  return thenRefresh(mode.createProvider.invoke(draft));
}

export function deleteProvider(id: string): Promise<void> {
  return thenRefresh(mode.deleteProvider.invoke({ id }));
}

/** The backend stores the outcome with the provider. */
export function checkModelHealth(id: string, model: string): Promise<void> {
  return thenRefresh(acpConversation.checkProviderHealth.invoke({ provider_id: id, model }));
}

/** Changes take turns, each built on the record as it is then; else a second quick click would undo the first. */
export function changeProvider(id: string, change: (provider: ModelProvider) => Partial<ModelProvider>): Promise<void> {
  const changed = inTurn(async () => {
    const provider = (await mode.listProviders.invoke()).find((listed) => listed.id === id);
    if (!provider) throw new Error('There is no such model provider');
    await mode.updateProvider.invoke({ ...change(provider), id });
  });
  return thenRefresh(changed);
}

/** The model selectors load the list once and then rely on this. A failure too may mean that it is out of date. */
async function thenRefresh(request: Promise<unknown>): Promise<void> {
  await request.finally(() => mutate(PROVIDERS_KEY));
}
