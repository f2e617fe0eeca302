/*
 * Moves assistants from the old config file to the backend, once. Own assistants are imported
 * whole, while for built-in ones only the choices to disable them or use another agent are carried
 * over; rule files of the own ones follow last. Each step reports whether it succeeded, and the
 * flag that ends the migration is set only after all of them did. A failed run is therefore
 * repeated from the start, so the steps must cope with work that is already done.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { BackendHttpError } from '../../../../common/backend-client/error.ts';
import type { ImportedAssistant } from '../../../../common/records/assistant.ts';
import { fieldsOf, hasErrorCode } from '../../../../common/values.ts';
import { type ConfigFile, listOf, setFlag, textOf } from './stores.ts';

export const ASSISTANTS_MIGRATION_FLAG = 'migration.assistantsMigrated_v1';
export const BUILTIN_ID_PREFIX = 'builtin-';
const PRESET_ID_WHITELIST = [
  'word-creator',
  'word-form-creator',
  'ppt-creator',
  'excel-creator',
  'morph-ppt',
  'morph-ppt-3d',
  'pitch-deck-creator',
  'dashboard-creator',
  'academic-paper',
  'financial-model-creator',
  'openclaw-setup',
  'cowork',
  'game-3d',
  'ui-ux-pro-max',
  'planning-with-files',
  'human-3-coach',
  'social-job-publisher',
  'moltbook',
  'beautiful-mermaid',
  'story-roleplay',
];
/** Former versions wrote this where the person had chosen no agent. */
const LEGACY_DEFAULT_PRESET_AGENT_TYPE = 'gemini';
/**
 * The first group is greedy, so the language is the last part before .md: 'my.helper.en-US.md'
 * gives 'my.helper' and 'en-US'.
 */
const RULE_FILE_RE = /^(.+)\.([A-Za-z-]+)\.md$/;

type LegacyAssistant = Record<string, unknown>;
type AgentMap = ReadonlyMap<unknown, string>;

/** Resolves to whether they are handed over, now or earlier. */
export async function migrateAssistantsToBackend(configFile: ConfigFile, assistantsFolder: string): Promise<boolean> {
  // The flag is not set here, so a later start without the variable still migrates.
  if (process.env.KESTUI_SKIP_ELECTRON_MIGRATION === '1') {
    console.info('[Orvel Rure] Assistant migration skipped (env flag set)');
    return false;
  }
  if (configFile.getSync(ASSISTANTS_MIGRATION_FLAG)) return true;

  const legacy = listOf(configFile.readOrFail('assistants')).map(fieldsOf);
  if (legacy.length > 0) {
    // If this fails, the step does: an assistant that was imported without its agent would never get it.
    const agents = await fetchAgentIdByRuntimeKey();
    // Built-in assistants are left out of the import; the backend has its own entries for them.
    const own = legacy.filter((one) => !builtinIdOf(one)).map((one) => legacyAssistantToCreateRequest(one, agents));
    // The order matters, and the first failure stops the chain. Rules are uploaded only once the
    // import has gone through without failures. Choices about built-in assistants are sent only to
    // a backend without the newer assistant details.
    const isDone =
      (await importAssistants(own)) &&
      ((await backendSupportsAssistantDefinitions()) || (await handOverBuiltinChoices(legacy, agents))) &&
      (await uploadLegacyAssistantRules(
        assistantsFolder,
        own.map(({ id }) => id),
      )) === 0;
    if (!isDone) return false;
  }
  // An empty list gets here too, so there is nothing to look up on the next start.
  await setFlag(configFile, ASSISTANTS_MIGRATION_FLAG, '[Orvel Rure] failed to persist assistants migration flag');
  return true;
}

/**
 * Gives the id without its prefix: 'builtin-cowork' and a bare 'cowork' both become 'cowork'. A
 * prefixed id is accepted even if the list lacks it, and any other id means an own assistant.
 */
function builtinIdOf(assistant: LegacyAssistant): string | undefined {
  const id = textOf(assistant.id) ?? '';
  if (id.startsWith(BUILTIN_ID_PREFIX)) return id.slice(BUILTIN_ID_PREFIX.length);
  return PRESET_ID_WHITELIST.includes(id) ? id : undefined;
}

/**
 * Fields that are missing or of the wrong type become undefined instead of failing the import. A
 * blank name becomes 'Untitled', but any other name keeps its outer spaces. The agent stays
 * undefined when the old type is not in the map.
 */
function legacyAssistantToCreateRequest(legacy: LegacyAssistant, agents: AgentMap): ImportedAssistant {
  const name = textOf(legacy.name) ?? '';
  return {
    id: textOf(legacy.id) ?? '',
    name: name.trim() ? name : 'Untitled',
    description: textOf(legacy.description),
    avatar: textOf(legacy.avatar),
    agent_id: agents.get(legacy.presetAgentType),
    enabled_skills: textList(legacy.enabledSkills),
    custom_skill_names: textList(legacy.customSkillNames),
    disabled_builtin_skills: textList(legacy.disabledBuiltinSkills),
    prompts: textList(legacy.prompts),
    models: textList(legacy.models),
    name_i18n: recordOf(legacy.nameI18n, textOf),
    description_i18n: recordOf(legacy.descriptionI18n, textOf),
    prompts_i18n: recordOf(legacy.promptsI18n, textList),
  };
}

/**
 * Drops items that are not text. An empty result is undefined, so an empty list counts as not
 * given.
 */
function textList(value: unknown): string[] | undefined {
  const texts = listOf(value).filter((item) => typeof item === 'string');
  return texts.length > 0 ? texts : undefined;
}

/**
 * Reads each member with the given reader and drops those it cannot read. If none is left the
 * result is undefined, as with the lists.
 */
function recordOf<Member>(
  value: unknown,
  read: (member: unknown) => Member | undefined,
): Record<string, Member> | undefined {
  const entries = Object.entries(fieldsOf(value)).flatMap(([key, given]) => {
    const member = read(given);
    return member === undefined ? [] : [[key, member] as const];
  });
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

async function fetchAgentIdByRuntimeKey(): Promise<AgentMap> {
  const agents = await ipcBridge.acpConversation.getManagedAgents.invoke();
  // Old assistants may name either the backend or the agent type, so each agent is entered under
  // both. Where two agents share a key, the later one in the list wins.
  const entries = agents.flatMap(({ id, backend, agent_type }) =>
    [backend, agent_type].map((key) => [key, id] as const),
  );
  // The old default is taken out, so an assistant that carries it is handed over without an agent
  // and not tied to one the person never picked.
  return new Map(entries.filter(([key]) => key && key !== LEGACY_DEFAULT_PRESET_AGENT_TYPE));
}

async function importAssistants(assistants: ImportedAssistant[]): Promise<boolean> {
  if (assistants.length === 0) return true;
  try {
    const { imported, skipped, failed, errors } = await ipcBridge.assistants.import.invoke({ assistants });
    if (failed > 0) console.error(`[Orvel Rure] Assistant migration partial: ${failed} failed`, errors);
    else console.info(`[Orvel Rure] migrated ${imported} assistants (skipped ${skipped})`);
    // One failure counts against the whole import, so the next start sends all of them again.
    // Skipped ones do not count as failures.
    return failed === 0;
  } catch (error) {
    console.error('[Orvel Rure] Assistant migration failed:', error);
    return false;
  }
}

/** Such a backend keeps the choices about built-in assistants itself. */
async function backendSupportsAssistantDefinitions(): Promise<boolean> {
  try {
    // The first assistant serves as a sample for all. An empty list or a failed call gives false,
    // and the choices are then handed over one by one.
    const [first] = await ipcBridge.assistants.list.invoke();
    const detail = first && (await ipcBridge.assistants.get.invoke({ id: first.id }));
    return ['profile', 'defaults', 'preferences'].every((member) => member in fieldsOf(detail));
  } catch (error) {
    console.warn('[Orvel Rure] Failed to probe unified assistant detail support:', error);
    return false;
  }
}

/**
 * Brings over two choices: switched off, and another agent. Assistants that were left on need no
 * call.
 */
async function handOverBuiltinChoices(legacy: LegacyAssistant[], agents: AgentMap): Promise<boolean> {
  const { assistants } = ipcBridge;
  const builtins = legacy.flatMap((one) => {
    const id = builtinIdOf(one);
    return id ? { id, enabled: one.enabled, agent_id: agents.get(one.presetAgentType) } : [];
  });
  const current = (await assistants.list.invoke()).filter(({ source }) => source === 'builtin');
  const disabled = builtins.filter(({ enabled }) => enabled === false);
  // An agent is sent only if the old type is known and the backend has this assistant with a
  // different agent. An entry without an agent there is left alone.
  const moved = builtins.filter(
    ({ id, agent_id }) => agent_id && current.some((one) => one.id === id && one.agent_id && one.agent_id !== agent_id),
  );
  // Agent changes are sent only when no disabling failed; otherwise they wait for the next run.
  return (
    (await applyBuiltinOverrides('disabled-state', disabled, ({ id }) =>
      assistants.setState.invoke({ id, enabled: false }),
    )) === 0 &&
    (await applyBuiltinOverrides('agent_id', moved, ({ id, agent_id }) =>
      assistants.update.invoke({ id, agent_id }),
    )) === 0
  );
}

/** Answers how many failed. */
async function applyBuiltinOverrides<Override extends { id: string }>(
  kind: 'disabled-state' | 'agent_id',
  overrides: Override[],
  send: (override: Override) => Promise<unknown>,
): Promise<number> {
  const what = kind === 'agent_id' ? 'agent_id override' : 'override';
  let [failed, skipped] = [0, 0];
  // Each call handles its own rejection, so one failure neither rejects the whole batch nor hides
  // the outcome of the others.
  const apply = (override: Override) =>
    send(override).catch((error: unknown) => {
      // The backend no longer knows this assistant. Counted as a failure, it would keep the
      // migration from ever finishing.
      if (error instanceof BackendHttpError && error.status === 404) {
        skipped += 1;
        return console.warn(
          `[Orvel Rure] Skipped ${what} for retired built-in '${override.id}' (no longer in backend manifest)`,
        );
      }
      failed += 1;
      console.error(
        `[Orvel Rure] Failed to apply ${kind === 'agent_id' ? what : 'builtin override'} for ${override.id}:`,
        error,
      );
    });
  await Promise.all(overrides.map(apply));
  // Of 5 overrides with 1 failed and 1 skipped, 3 were applied.
  const applied = overrides.length - failed - skipped;
  if (failed > 0)
    console.error(
      `[Orvel Rure] Builtin ${what} partial: ${failed}/${overrides.length} failed, ${skipped} skipped, ${applied} applied`,
    );
  else if (overrides.length > 0)
    console.info(`[Orvel Rure] Applied ${applied} builtin ${kind} override(s) (skipped ${skipped} retired id(s))`);
  return failed;
}

/** Answers how many failed. */
async function uploadLegacyAssistantRules(folder: string, customIds: string[]): Promise<number> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    // No folder means no rules to upload, which is a success. Any other read error counts as one
    // failure, so the flag stays unset and the upload is tried again.
    if (hasErrorCode(error, 'ENOENT')) return 0;
    console.error('[Orvel Rure] Failed to read legacy assistant rules dir:', error);
    return 1;
  }
  const files = names.flatMap((name) => {
    // A name that does not match leaves the language undefined and is dropped below, as are skill
    // files and rules of assistants that were not among the imported ones.
    const [, assistant_id = '', locale] = RULE_FILE_RE.exec(name) ?? [];
    return locale && !name.includes('-skills.') && customIds.includes(assistant_id)
      ? { name, assistant_id, locale }
      : [];
  });

  const counts = { uploaded: 0, skipped: 0, failed: 0 };
  for (const { name, ...rule } of files) {
    try {
      const content = await readFile(join(folder, name), 'utf8');
      // Exactly this language: the backend would answer with another one's text, which was uploaded a moment ago.
      const isWanted =
        content.trim() && !(await ipcBridge.fs.readAssistantRule.invoke({ ...rule, exact: true })).trim();
      if (isWanted) await ipcBridge.fs.writeAssistantRule.invoke({ ...rule, content });
      // Skipped covers blank files and rules the backend already has in this language. A repeated
      // run thus leaves earlier uploads, and edits made to them since, untouched.
      counts[isWanted ? 'uploaded' : 'skipped'] += 1;
    } catch (error) {
      // The loop goes on after a failure, so one unreadable file does not hold back the rest.
      counts.failed += 1;
      console.error(`[Orvel Rure] Failed to upload legacy rule for '${rule.assistant_id}' (${rule.locale}):`, error);
    }
  }
  if (counts.failed > 0)
    console.error(`[Orvel Rure] Legacy rule upload partial: ${counts.failed}/${files.length} failed`);
  else if (files.length > 0)
    console.info(`[Orvel Rure] Legacy rule upload: ${counts.uploaded} uploaded, ${counts.skipped} skipped`);
  return counts.failed;
}
