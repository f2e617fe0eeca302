import type { FormerThing } from '../../../../common/api/application.ts';
import { ensureBootstrapMcpServersInDb } from '../../builtin-mcp/bootstrap.ts';
import { migrateAssistantsToBackend } from './assistants.ts';
import { migrateLegacyMcpConfigToDb, syncBuiltinMcpConfig } from './mcp-servers.ts';
import { migrateProviders } from './providers.ts';
import { migrateConfigStorage, migrateLegacyChannelSettings } from './settings.ts';
import { type ConfigFile, setBackendClientPreferences } from './stores.ts';

const LEGACY_BACKEND_CLIENT_PREFERENCE_KEYS = [
  'assistants',
  'migration.assistantEnabledFixed',
  'migration.coworkDefaultSkillsAdded',
  'migration.builtinDefaultSkillsAdded_v2',
  'migration.promptsI18nAdded',
  'migration.assistantsSplitCustom',
];

/** In this order: later ones read what earlier ones wrote. One that resolves to false has stopped short. */
const MIGRATION_STEPS: Record<string, (configFile: ConfigFile, assistantsFolder: string) => Promise<unknown>> = {
  cleanupLegacyClientPreferences,
  migrateLegacyMcpConfigToDb,
  migrateConfigStorage,
  migrateProviders,
  ensureBootstrapMcpServersInDb,
  migrateAssistantsToBackend,
  migrateLegacyChannelSettings,
  syncBuiltinMcpConfig,
};

/** What the person misses when a step fails. */
const STEP_SUBJECTS: Record<string, FormerThing> = {
  migrateLegacyMcpConfigToDb: 'mcpServers',
  migrateConfigStorage: 'settings',
  migrateProviders: 'models',
  migrateAssistantsToBackend: 'assistants',
  migrateLegacyChannelSettings: 'channels',
};

/** Runs at every start, and resolves to what it could not hand over. Each step copies only what the backend lacks. */
export async function runBackendMigrations(configFile: ConfigFile, assistantsFolder: string): Promise<FormerThing[]> {
  const failed: FormerThing[] = [];
  for (const [name, run] of Object.entries(MIGRATION_STEPS)) {
    const startedAt = Date.now();
    const tell = (outcome: string) =>
      `[Orvel Rure] Backend migration step ${outcome}: ${name} (${Date.now() - startedAt}ms)`;
    try {
      if ((await run(configFile, assistantsFolder)) !== false) {
        console.info(tell('completed'));
        continue;
      }
      console.warn(tell('incomplete'));
    } catch (error) {
      console.error(tell('failed'), error);
    }
    const subject = STEP_SUBJECTS[name];
    if (subject) failed.push(subject);
  }
  return failed;
}

function cleanupLegacyClientPreferences(): Promise<void> {
  return setBackendClientPreferences(
    Object.fromEntries(LEGACY_BACKEND_CLIENT_PREFERENCE_KEYS.map((key) => [key, null])),
  );
}
