/*
 * Turns rows of the old channel tables into plugins, users and sessions of today's channel store.
 * Each method parses one row, leaves an existing match untouched and otherwise saves. An
 * unreadable required field throws, which costs that row alone. Users and conversations have to be
 * imported before the sessions that refer to them.
 */
import { z } from 'zod';
import { CATALOGUE, PLATFORM_IDS } from '../channels/catalogue.ts';
import { createChannelStore } from '../channels/store.ts';
import { flag, fromJson, inSnakeCase, text, time } from './fields.ts';
import type { LegacyParts } from './parts.ts';

const platform = z.enum(PLATFORM_IDS);
const pluginSchema = z.object({
  type: platform,
  enabled: flag,
  config: fromJson(z.record(z.string(), z.unknown())),
  last_connected: time,
});
const userSchema = z.object({
  id: z.string(),
  platform_type: platform,
  platform_user_id: z.string(),
  display_name: text,
  authorized_at: z.number(),
});
const sessionSchema = z.object({
  id: z.string(),
  user_id: z.string(),
  chat_id: text,
  conversation_id: text,
  created_at: z.number(),
  last_activity: z.number(),
});

/** What the person has set up in this version meanwhile stays as it is. */
export function createChannelImport({ conversations, database, secrets }: LegacyParts) {
  const store = createChannelStore(database);
  return {
    addPlugin(row: unknown): void {
      const { type, enabled, config, last_connected = null } = pluginSchema.parse(row);
      if (store.findPlugin(type)) return;
      // Credentials may sit under their own key or directly in the config. Either way a name like
      // botToken becomes bot_token before the lookup below.
      const given = Object.entries(inSnakeCase(config.credentials ?? config));
      const credentials = Object.fromEntries(given.filter(([, value]) => typeof value === 'string'));
      // An empty string counts as missing, as does a value that was no string. An enabled plugin
      // lacking one required credential is stored with is_enabled 0 and keeps the others.
      const isComplete = CATALOGUE[type].requiredCredentials.every((name) => credentials[name]);
      store.savePlugin({
        platform: type,
        is_enabled: Number(enabled && isComplete),
        sealed_credentials: secrets.seal(JSON.stringify(credentials)),
        bot_username: null,
        last_connected,
      });
    },

    addUser(row: unknown): void {
      const { display_name, ...user } = userSchema.parse(row);
      if (store.findUser(user.platform_type, user.platform_user_id)) return;
      store.addUser({ ...user, display_name: display_name ?? user.platform_user_id });
    },

    /** Without one, the chat begins a new conversation at its next message. */
    addSession(row: unknown): void {
      const { chat_id, conversation_id = '', ...session } = sessionSchema.parse(row);
      const conversation = conversations.find(conversation_id);
      // A missing conversation gives false. Where both sides lack a chat id, this comparison is
      // true, which is why chat_id is tested separately below.
      const canGoOn = conversation?.type === 'acp' && conversation.extra.channel_chat_id === chat_id;
      if (chat_id && canGoOn && !store.findSession(session.user_id, chat_id))
        store.saveSession({ ...session, chat_id, conversation_id });
    },
  };
}
