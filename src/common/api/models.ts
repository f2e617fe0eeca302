/*
 * Builds the calls that manage model providers and ask which models they offer, with small groups
 * for Bedrock and Google. Calls on a stored provider go through `byId`, while `fetchModelList` and
 * `detectProtocol` carry the connection details themselves and so need no stored record.
 */
import { httpDelete, httpGet, httpPost, httpPut, httpStub, withoutId } from '../backend-client/descriptors.ts';
import { path } from '../backend-client/path.ts';
import { QUEUED_CALL_TIMEOUT_MS } from '../backend-client/request.ts';
import type {
  BedrockConfig,
  ModelList,
  ModelListRequest,
  ModelProvider,
  ModelProviderDraft,
  ProtocolDetection,
} from '../records/provider.ts';
import { backendEvent } from './emitters.ts';
import type { ById } from './params.ts';

const byId = ({ id }: ById) => path`/api/providers/${id}`;

/**
 * `listProviders` and `updateProvider` set the timeout for queued calls in place of the default.
 * `fetchProviderModels` sends just `try_fix` as its body, since the id is already in the path.
 */
export const mode = {
  providersChanged: backendEvent('providers.changed'),
  listProviders: httpGet<ModelProvider[]>('/api/providers', { timeoutMs: QUEUED_CALL_TIMEOUT_MS }),
  createProvider: httpPost<ModelProvider, ModelProviderDraft>('/api/providers'),
  updateProvider: httpPut<ModelProvider, ById & Partial<ModelProvider>>(byId, withoutId, () => ({
    timeoutMs: QUEUED_CALL_TIMEOUT_MS,
  })),
  deleteProvider: httpDelete<void, ById>(byId),
  fetchProviderModels: httpPost<ModelList, ById & { try_fix?: boolean }>(
    (params) => `${byId(params)}/models`,
    ({ try_fix }) => ({ try_fix }),
  ),
  fetchModelList: httpPost<ModelList, ModelListRequest>('/api/providers/fetch-models'),
  detectProtocol: httpPost<ProtocolDetection, Partial<ModelListRequest>>('/api/providers/detect-protocol'),
};

export const bedrock = {
  testConnection: httpPost<unknown, { bedrock_config: BedrockConfig }>('/api/bedrock/test-connection'),
};

export const google = {
  subscriptionStatus: httpGet<unknown, { proxy?: string }>('/api/google/subscription-status'),
};

/**
 * Has no route: it is given a name and a fixed answer whose `success` is false.
 */
export const googleAuth = {
  status: httpStub('googleAuth.status', { success: false, msg: 'Google Auth not available in backend mode' }),
};
