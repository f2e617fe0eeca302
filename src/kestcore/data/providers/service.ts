import { randomUUID } from 'node:crypto';
import {
  baseUrlOf,
  familyOfModel,
  isSameServer,
  type ProviderAddress,
  protocolOf,
  splitKeys,
} from '../../../common/models/protocols.ts';
import type { ModelHealth, ModelProvider, ModelProviderDraft } from '../../../common/records/provider.ts';
import type { ModelAccess, ProviderFailure } from '../../base/acp/kestrix-contract.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { isMasked, maskSecret, type Secrets } from '../../base/secrets/service.ts';
import { restoreAddress, restoreKeys, splitAddress } from './keys.ts';
import { createProviderStore, type StoredProvider } from './store.ts';

export type AccessResult = { kind: 'ready'; access: ModelAccess } | { kind: 'unusable'; failure: ProviderFailure };

export interface ProviderService {
  /** With masked secrets. */
  list(): ModelProvider[];
  /** Whether any enabled provider has an enabled model. */
  hasUsableModel(): boolean;
  /**
   * Address, keys and protocol as they are now; ask at every turn. "unusable" when no model is chosen, or its provider
   * is gone or switched off: `failure` is then ready for an "error" frame.
   */
  accessTo(ref: { provider_id: string; model: string } | undefined): AccessResult;
}

/** Makes one short request to a model, and resolves to what went wrong, if anything. */
export type ModelTester = (access: ModelAccess, signal: AbortSignal) => Promise<ProviderFailure | undefined>;

interface ProviderSecrets {
  keys: string[];
  /** The secrets in the address, by name. */
  address?: Record<string, string>;
  bedrockSecret?: string;
}

export type ProviderManagement = ReturnType<typeof createProviderService>;

export function createProviderService(
  database: Database,
  secrets: Secrets,
  testModel: ModelTester,
  announceChange: () => void,
) {
  const store = createProviderStore(database);
  const list = () => store.list().map(({ record }) => record);
  const secretsOf = (stored: StoredProvider): ProviderSecrets => JSON.parse(secrets.open(stored.sealedSecrets));
  function secretsIfReadable(stored: StoredProvider): ProviderSecrets | undefined {
    try {
      return secretsOf(stored);
    } catch {
      // A lost key file costs only the keys that it has sealed. Whoever uses the provider is told.
      return undefined;
    }
  }

  function requireStored(id: string): StoredProvider {
    const stored = store.find(id);
    if (!stored) throw new ApiError('NOT_FOUND', 'There is no such model provider');
    return stored;
  }

  /** Masks in `provider` stand for the secrets of `former`. */
  function save(provider: ModelProvider, former?: StoredProvider): ModelProvider {
    // Whoever may only see a mask must not be able to have the key sent to a server of their choice.
    // Opened only for a mask, so that keys which can no longer be read can be entered again.
    const openKept = () => (former && isSameServer(former.record, provider) ? secretsOf(former) : undefined);
    const keys = restoreKeys(splitKeys(provider.api_key), () => openKept()?.keys ?? []);
    const address = splitAddress(restoreAddress(provider.base_url, () => openKept()?.address));
    const offered = provider.bedrock_config?.secret_access_key;
    const bedrockSecret = offered && isMasked(offered) ? former && secretsOf(former).bedrockSecret : offered;
    const masked = { keys: keys.map(maskSecret), bedrockSecret: bedrockSecret && maskSecret(bedrockSecret) };
    const record = withSecrets({ ...provider, base_url: address.masked }, masked);
    const own: ProviderSecrets = { keys, bedrockSecret, address: address.secrets };
    store.save({ record, sealedSecrets: secrets.seal(JSON.stringify(own)) });
    announceChange();
    return record;
  }

  function accessOf(stored: StoredProvider, model: string): AccessResult {
    const own = secretsOf(stored);
    const record = withSecrets(stored.record, own);
    const baseUrl = baseUrlOf(record, familyOfModel(record, model));
    if (!baseUrl) {
      return unusable(`The model provider "${record.name}" has no valid base URL`, 'USER_LLM_PROVIDER_CONFIG_ERROR');
    }
    const access: ModelAccess = {
      protocol: protocolOf(record, model),
      name: model,
      baseUrl,
      isFullUrl: record.is_full_url ?? false,
      apiKeys: own.keys,
      imageInput: record.model_settings?.[model]?.image_input ?? 'auto',
      contextLimit: record.context_limit,
    };
    return { kind: 'ready', access };
  }

  const service: ProviderService = {
    list,
    hasUsableModel: () =>
      list().some((provider) => provider.enabled && provider.models.some((m) => provider.model_enabled?.[m] !== false)),
    accessTo(ref) {
      if (!ref) return unusable('No model is chosen for this conversation');
      const stored = store.find(ref.provider_id);
      if (!stored) return unusable('The model provider of this conversation no longer exists');
      if (!stored.record.enabled) return unusable(`The model provider "${stored.record.name}" is switched off`);
      return accessOf(stored, ref.model);
    },
  };

  // Earlier versions left a key in the address as it was.
  for (const stored of store.list()) {
    const { masked } = splitAddress(stored.record.base_url);
    if (masked !== stored.record.base_url && secretsIfReadable(stored)) save(stored.record, stored);
  }

  return {
    ...service,

    /** Only for the host. A provider whose keys can no longer be read has none. */
    listWithSecrets: () =>
      store.list().map((stored) => withSecrets(stored.record, secretsIfReadable(stored) ?? { keys: [] })),

    create({ id = randomUUID(), ...draft }: ModelProviderDraft): ModelProvider {
      if (store.find(id)) throw new ApiError('CONFLICT', `A model provider with the id "${id}" already exists`);
      return save({ id, base_url: '', api_key: '', models: [], enabled: true, ...draft });
    },

    update(id: string, changes: Partial<ModelProvider>): ModelProvider {
      const former = requireStored(id);
      return save({ ...former.record, ...changes, id }, former);
    },

    remove(id: string): void {
      store.remove(requireStored(id).record.id);
      announceChange();
    },

    /** A saved provider, with the keys for asking it. */
    open(id: string): { provider: ModelProvider; keys: string[] } {
      const stored = requireStored(id);
      const own = secretsOf(stored);
      return { provider: withSecrets(stored.record, own), keys: own.keys };
    },

    /** A form that is not saved yet. A mask in it counts only for what is saved for the same server. */
    openForm<Form extends ProviderAddress & { id?: string; api_key: string }>(form: Form) {
      const listSaved = () =>
        store
          .list()
          .filter(({ record }) => isSameServer(record, form) && (form.id ?? record.id) === record.id)
          .flatMap((stored) => secretsIfReadable(stored) ?? []);
      const base_url = restoreAddress(form.base_url, () => Object.assign({}, ...listSaved().map((own) => own.address)));
      const keys = restoreKeys(splitKeys(form.api_key), () => listSaved().flatMap((own) => own.keys));
      return { provider: { ...form, base_url }, keys };
    },

    async checkHealth(id: string, model: string, signal: AbortSignal): Promise<ModelHealth> {
      const result = accessOf(requireStored(id), model);
      const startedAt = Date.now();
      const failure = result.kind === 'ready' ? await testModel(result.access, signal) : result.failure;
      signal.throwIfAborted();
      const health: ModelHealth = {
        status: failure ? 'unhealthy' : 'healthy',
        last_check: startedAt,
        latency: Date.now() - startedAt,
        error: failure?.message,
      };
      // Other models are checked at the same time, and the user may have edited the provider meanwhile.
      const { record, sealedSecrets } = requireStored(id);
      store.save({ record: { ...record, model_health: { ...record.model_health, [model]: health } }, sealedSecrets });
      announceChange();
      return health;
    },
  };
}

function withSecrets(provider: ModelProvider, { keys, bedrockSecret, address }: ProviderSecrets): ModelProvider {
  const bedrock = provider.bedrock_config;
  return {
    ...provider,
    ...(address && { base_url: restoreAddress(provider.base_url, () => address) }),
    api_key: keys.join('\n'),
    bedrock_config: bedrock && { ...bedrock, secret_access_key: bedrockSecret },
  };
}

function unusable(message: string, code: ProviderFailure['code'] = 'USER_LLM_PROVIDER_MODEL_NOT_FOUND'): AccessResult {
  const resolution = { kind: 'change_model', target: 'provider_settings' } as const;
  return { kind: 'unusable', failure: { code, message, retryable: false, resolution } };
}
