/*
 * Carries plain settings, and each chat platform's choice of assistant and model, from the old
 * config store into the backend. Neither part keeps a completion flag: both compare with what the
 * backend holds at each run and write only what it lacks. The channel part also needs the
 * backend's list of assistants, and looks at the flag of the assistants' migration to tell whether
 * some are still to come.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { fieldsOf, readField } from '../../../../common/values.ts';
import { IMAGE_SELECTION_KEY } from '../../builtin-mcp/image-selection.ts';
import { ASSISTANTS_MIGRATION_FLAG, BUILTIN_ID_PREFIX } from './assistants.ts';
import { type ConfigFile, fetchExistingClientKeys, listOf, setBackendClientPreferences, textOf } from './stores.ts';

const ALL_LEGACY_KEYS = [
  'acp.promptTimeout',
  'acp.agentIdleTimeout',
  'language',
  'ui.zoomFactor',
  'ui.fontSize.chat',
  'ui.fontSize.markdown',
  'ui.fontSize.code',
  'webui.desktop.enabled',
  'webui.desktop.allowRemote',
  'webui.desktop.port',
  IMAGE_SELECTION_KEY,
  'tools.speechToText',
  'workspace.pasteConfirm',
  'upload.saveToWorkspace',
  'skillsMarket.enabled',
  'pet.enabled',
  'pet.size',
  'pet.dnd',
  'pet.confirmEnabled',
  'system.closeToTray',
  'system.notificationEnabled',
  'system.cronNotificationEnabled',
  'system.keepAwake',
];

const LEGACY_CHANNEL_PLATFORMS = ['telegram', 'lark', 'dingtalk', 'weixin', 'wecom'];

export async function migrateConfigStorage(configFile: ConfigFile): Promise<void> {
  // Null and undefined count as not stored, while false, 0 and an empty text are real choices and
  // go along.
  const found = ALL_LEGACY_KEYS.filter((key) => (configFile.getSync(key) ?? null) !== null);
  if (found.length === 0) return console.info('[Migration] configStorage migration skipped — no legacy keys found');
  const existing = await fetchExistingClientKeys();
  // The presence of the key decides, not its value, so a setting that the backend holds as false
  // is left alone. With three keys found and one of them present, two are written, in a single
  // request.
  const missing = found.filter((key) => !(key in existing));
  if (missing.length === 0) {
    return console.info(
      `[Migration] configStorage migration skipped — all ${found.length} keys already exist in backend`,
    );
  }
  await setBackendClientPreferences(Object.fromEntries(missing.map((key) => [key, readSetting(configFile, key)])));
  const counts = `${missing.length}/${found.length} keys (skipped ${found.length - missing.length} existing)`;
  console.info(`[Migration] configStorage migration completed, migrated ${counts}`);
}

/** The chosen image model was stored as its whole provider. The key stays behind, since every window can read this. */
function readSetting(configFile: ConfigFile, key: string): unknown {
  const value = configFile.getSync(key);
  if (key !== IMAGE_SELECTION_KEY) return value;
  // A list of what may pass, so that a field not named here, such as the key, stays out without
  // being known.
  const names = ['id', 'platform', 'base_url', 'use_model', 'switch'];
  return Object.fromEntries(names.map((name) => [name, readField(value, name)]));
}

/** Which assistant answers on a platform. Call it once the person's own assistants have arrived. */
export async function migrateLegacyChannelSettings(configFile: ConfigFile): Promise<void> {
  const choices = LEGACY_CHANNEL_PLATFORMS.map((platform) => ({
    platform,
    agent: configFile.getSync(`assistant.${platform}.agent`),
    model: configFile.getSync(`assistant.${platform}.defaultModel`),
  })).filter(({ agent, model }) => agent || model);
  // Asking about a channel makes the backend load them all, which an ordinary start must not cost.
  if (choices.length === 0) return;
  const assistants = await ipcBridge.assistants.list.invoke();
  if (assistants.length === 0)
    return console.info('[Migration] channel settings migration skipped — no assistants available');

  // An assistant that is still to come must not lose its place to another. Once all are through, it was deleted.
  const awaitedIds = configFile.getSync(ASSISTANTS_MIGRATION_FLAG)
    ? []
    : listOf(configFile.getSync('assistants')).map((one) => fieldsOf(one).id);
  // Each platform is handled by itself, and its assistant and model are independent: one can be
  // filled in while the other is already chosen.
  const { channel } = ipcBridge;
  for (const { platform, agent, model } of choices) {
    const present = await channel.getPlatformSettings.invoke({ platform });
    // A choice already made in the backend stands, whatever the old store says.
    const assistant_id = present.assistant?.assistant_id
      ? undefined
      : resolveLegacyChannelAssistantId(agent, assistants, awaitedIds);
    if (assistant_id) await channel.setAssistantSetting.invoke({ platform, assistant: { assistant_id } });
    const [id, use_model] = [readField(model, 'id'), readField(model, 'use_model')];
    // Half a model choice is of no use, so both the provider's id and the model's name have to be
    // texts.
    const lacksModel = !present.default_model && typeof id === 'string' && typeof use_model === 'string';
    if (lacksModel) await channel.setDefaultModelSetting.invoke({ platform, default_model: { id, use_model } });
    // Only a platform that was just changed is synchronised, after both of its writes.
    if (assistant_id || lacksModel) await channel.syncChannelSettings.invoke({ platform });
  }
}

/**
 * Tries the assistant that was named, then one with the same runtime, preferring a generated one.
 * While a named assistant is still awaited it returns nothing, which leaves the place free for a
 * later run: { customAgentId: 'poet', backend: 'kestrix' } gives nothing before "poet" has arrived
 * and "poet" afterwards.
 */
function resolveLegacyChannelAssistantId(
  saved: unknown,
  assistants: readonly Assistant[],
  awaitedIds: readonly unknown[],
): string | undefined {
  const read = (name: string) => textOf(readField(saved, name));
  const wantedId = (read('assistant_id') || read('custom_agent_id'))?.replace(BUILTIN_ID_PREFIX, '');
  const named = assistants.find(({ id }) => id === wantedId);
  if (!named && wantedId && awaitedIds.includes(wantedId)) return undefined;
  // The choice may be stored as a bare text, such as "kestrix", which is then the runtime itself.
  const runtimeKey = textOf(saved) ?? (read('backend') || read('agent_type'));
  // Without the check for an empty key, a missing runtime would match assistants that have no
  // agent, since both sides would be undefined.
  const running = assistants.filter(({ agent }) => runtimeKey && (agent?.acp_backend || agent?.type) === runtimeKey);
  return (named ?? running.find(({ source }) => source === 'generated') ?? running[0])?.id;
}
