/*
 * Copies the model providers of the old config store into the backend. The old list is read and
 * turned into creation requests, those whose id the backend already lists are dropped, and the
 * rest are created one after another. The completion flag is set only when nothing is left to
 * create, so a run that stops short is repeated and finds its place again by comparing ids.
 */
import { hash } from 'node:crypto';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { BackendHttpError } from '../../../../common/backend-client/error.ts';
import { httpRequest } from '../../../../common/backend-client/request.ts';
import { fieldsOf, isRecord } from '../../../../common/values.ts';
import { type ConfigFile, listOf, setFlag, textOf } from './stores.ts';

const PROVIDERS_MIGRATION_FLAG = 'migration.providersMigrated_v1';

/**
 * Backend field names on the left, former ones on the right, as rename expects them.
 */
const PROVIDER_FIELDS = { platform: 'platform', base_url: 'baseUrl', api_key: 'apiKey', models: 'model' };
const EXTRA_FIELDS = {
  capabilities: 'capabilities',
  context_limit: 'contextLimit',
  model_protocols: 'modelProtocols',
  model_enabled: 'modelEnabled',
};
const HEALTH_FIELDS = { status: 'status', last_check: 'lastCheck', latency: 'latency', error: 'error' };
const BEDROCK_FIELDS = {
  auth_method: 'authMethod',
  region: 'region',
  access_key_id: 'accessKeyId',
  secret_access_key: 'secretAccessKey',
  profile: 'profile',
};

/** Resolves to whether none is left behind. */
export async function migrateProviders(configFile: ConfigFile): Promise<boolean> {
  const skip = (reason: string) => console.info(`[Migration] providers migration skipped — ${reason}`);
  if (configFile.getSync(PROVIDERS_MIGRATION_FLAG)) {
    skip('completion flag already set');
    return true;
  }

  // A file that cannot be read throws here and leaves the flag unset. Taken for an empty list, it
  // would be marked as done and its providers would stay behind.
  const legacy = listOf(configFile.readOrFail('model.config')).map(toCreationRequest);
  const known = legacy.length > 0 ? await ipcBridge.mode.listProviders.invoke() : [];
  const missing = legacy.filter(({ id }) => !known.some((provider) => provider.id === id));
  if (missing.length === 0) {
    skip(
      legacy.length === 0
        ? 'model.config is empty or invalid'
        : `all ${legacy.length} legacy providers already exist in backend`,
    );
    await markProvidersMigrationDone(configFile);
    return true;
  }

  console.info(
    `[Migration] found ${missing.length} new legacy providers to migrate (skipping ${legacy.length - missing.length} existing)`,
  );
  let createdCount = 0;
  // In turns, since their order decides which model is offered first.
  for (const provider of missing) {
    // One failure does not hold up the others. With two of three created, the flag stays unset,
    // and the next run finds those two by id and sends only the third.
    try {
      await createProvider(provider);
      createdCount += 1;
    } catch (error) {
      console.warn(`[Migration] failed to create provider ${provider.id}:`, error);
    }
  }
  console.info(`[Migration] providers migration completed, migrated ${createdCount}/${missing.length} providers`);
  if (createdCount < missing.length) return false;
  await markProvidersMigrationDone(configFile);
  return true;
}

function markProvidersMigrationDone(configFile: ConfigFile): Promise<void> {
  return setFlag(configFile, PROVIDERS_MIGRATION_FLAG, '[Migration] failed to persist providers migration flag');
}

/** An extra that the backend cannot read costs the provider its extras, and not the person their provider. */
async function createProvider({ extras, ...provider }: ReturnType<typeof toCreationRequest>): Promise<void> {
  try {
    await httpRequest('POST', '/api/providers', { ...provider, ...extras });
  } catch (error) {
    // Only a 400 is worth a second try with less in it. Other errors go up to migrateProviders,
    // which counts the provider as not created.
    if (!(error instanceof BackendHttpError) || error.status !== 400) throw error;
    console.warn(`[Migration] provider ${provider.id} is created without its extras:`, error);
    await httpRequest('POST', '/api/providers', provider);
  }
}

/**
 * The index is the place in the whole old list, before known providers are dropped. A record
 * without an id at place 1 named "nameless" gets the first 16 hex digits of the hash of "1
 * nameless", so filtering before this step would change its id between runs.
 */
function toCreationRequest(record: unknown, index: number) {
  const { id, name, platform, enabled, modelHealth, bedrockConfig } = fieldsOf(record);
  return {
    // A provider without an id gets the same at every try, so that a repeat does not double it.
    id: textOf(id) || hash('sha256', `${index} ${name}`).slice(0, 16),
    ...rename(record, PROVIDER_FIELDS),
    // The backend takes none without a name.
    name: textOf(name)?.trim() ? name : platform,
    // Nothing here speaks to Bedrock, so its models would be offered in vain.
    enabled: platform === 'bedrock' ? false : (enabled ?? true),
    bedrock_config: isRecord(bedrockConfig) ? rename(bedrockConfig, BEDROCK_FIELDS) : undefined,
    extras: { ...rename(record, EXTRA_FIELDS), model_health: transformModelHealth(modelHealth) },
  };
}

function transformModelHealth(health: unknown): object | undefined {
  const entries = Object.entries(fieldsOf(health)).map(([model, record]) => [model, rename(record, HEALTH_FIELDS)]);
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

/**
 * The former name wins over the new one. Null falls through to the next choice, while false, 0 and
 * an empty text are kept.
 */
function rename(record: unknown, formerNames: Record<string, string>): object {
  return Object.fromEntries(
    Object.entries(formerNames).map(([name, former]) => [
      name,
      fieldsOf(record)[former] ?? fieldsOf(record)[name] ?? undefined,
    ]),
  );
}
