/*
 * Brings the backend's managed providers in line with the account's text models. It lists the
 * known ones once, replaces or adds what is wanted, and last deletes what is left over. The
 * requests go one after the other, and one that rejects keeps the rest from being sent.
 */
import { hash } from 'node:crypto';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { isManagedProviderId } from '../../../common/records/model.ts';
import type { ModelProviderDraft } from '../../../common/records/provider.ts';
import type { AccountWorkspace } from './workspace.ts';

/** One provider for each of the account's text models, at the gateway. Their ids stay, since conversations name them. */
export async function writeManagedProviders({ subject, gateway, models }: AccountWorkspace): Promise<void> {
  // The id hashes subject and model together, so a model keeps its id from run to run, while two
  // accounts with the same model get different ones.
  const wanted = models
    .filter(({ kind }) => kind === 'text')
    .map(
      (model): ModelProviderDraft => ({
        id: `orvel_${hash('sha256', `${subject}\n${model.id}`).slice(0, 32)}`,
        platform: 'custom',
        name: model.name,
        base_url: gateway.baseURL,
        api_key: gateway.apiKey,
        enabled: true,
        models: [model.id],
        model_settings: { [model.id]: { openai_api_mode: 'responses' } },
      }),
    );
  // Ids that are not managed drop out here, so the deletion below cannot reach them.
  const known = (await ipcBridge.mode.listProviders.invoke()).map(({ id }) => id).filter(isManagedProviderId);
  for (const provider of wanted) {
    if (known.some((id) => id === provider.id)) await httpRequest('PUT', `/api/providers/${provider.id}`, provider);
    else await httpRequest('POST', '/api/providers', provider);
  }
  // Without any text model `wanted` is empty, and all the managed providers go.
  for (const id of known) {
    if (!wanted.some((provider) => provider.id === id)) await httpRequest('DELETE', `/api/providers/${id}`);
  }
}
