/*
 * Joins the chat platforms, the pairing of new users and their chats into one service. An incoming
 * message passes from its plugin to receive, which drops repeats and hands it to the chats if the
 * sender is known, or else to pairing. Answers and notices go back out through the plugin of the
 * same platform. Creating the service already resumes the plugins and the chats.
 */
import type { ApiAuthorizedUser, ApiChannelSession } from '../../../common/api/channel-mappers.ts';
import type { ChannelPlatformSettings } from '../../../common/records/channel.ts';
import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { untilAborted } from '../../base/waiting.ts';
import { CATALOGUE, PLATFORM_IDS, type PlatformId } from './catalogue.ts';
import { createChats } from './chats.ts';
import { createPairing } from './pairing.ts';
import type { ChannelContext } from './parts.ts';
import type { Credentials, IncomingMessage } from './platform.ts';
import { createPlugin, explainFailure } from './plugin.ts';

/** Longer than any platform goes on delivering a message. */
const MESSAGE_MEMORY_MS = 7 * 24 * 3_600_000;
/**
 * A notice is given up after this time; nothing waits for it, and its loss is only logged.
 */
const NOTICE_PATIENCE_MS = 60_000;
const TEST_TIMEOUT_MS = 30_000;

export type ChannelService = ReturnType<typeof createChannelService>;

/** Starts the bots that are enabled. */
export function createChannelService(context: ChannelContext) {
  const { store, stopping } = context;
  // Platforms that are switched off have a plugin here too, so they can be listed and enabled
  // later.
  const plugins = new Map(PLATFORM_IDS.map((id) => [id, createPlugin(context, id, (message) => receive(id, message))]));
  const chats = createChats(context, (id, address, text, signal) => getPlugin(id).send(address, text, signal));
  const pairing = createPairing(context, (id, address, text) => {
    getPlugin(id)
      .send(address, text, AbortSignal.any([stopping, AbortSignal.timeout(NOTICE_PATIENCE_MS)]))
      .catch((error: unknown) => console.warn(`[channels] A notice on ${id} was lost: ${errorMessage(error)}`));
  });

  function getPlugin(id: PlatformId) {
    const plugin = plugins.get(id);
    if (!plugin) throw new ApiError('NOT_FOUND', 'There is no such chat platform');
    return plugin;
  }

  // Noting the message and acting on it share one transaction, so that a message is not marked as
  // seen while its handling is lost. A repeated id ends the work early.
  function receive(platform: PlatformId, message: IncomingMessage): void {
    store.transaction(() => {
      store.forgetMessages(Date.now() - MESSAGE_MEMORY_MS);
      if (!store.noteMessage(platform, message.id, Date.now())) return;
      const user = store.findUser(platform, message.userId);
      if (user) chats.accept(user, message);
      else pairing.request(platform, message);
    });
    store.flush();
  }

  async function test(id: PlatformId, token: string, extra: Credentials) {
    // The forms send one token and further values, whatever a platform calls them.
    const credentials = { ...extra, token, client_id: token, client_secret: extra.app_secret ?? '' };
    const signal = AbortSignal.timeout(TEST_TIMEOUT_MS);
    try {
      const { platform } = await CATALOGUE[id].load();
      // Thrown inside the try, so the caller gets it as an unsuccessful test and not as a failed
      // request.
      if (!platform.test) throw new Error('This platform is tested by logging in');
      return { success: true, bot_username: await untilAborted(platform.test(credentials, signal), signal) };
    } catch (error) {
      return { success: false, error: explainFailure(error, credentials) };
    }
  }

  // Takes any string: for an unknown platform id is undefined, which matches no user, so no chat
  // ends.
  async function disable(pluginId: string): Promise<void> {
    const id = PLATFORM_IDS.find((known) => known === pluginId);
    if (id) await getPlugin(id).disable();
    chats.end(({ platform_type }) => platform_type === id);
  }

  function revoke(userId: string): void {
    // Checked first, so an unknown id is reported before anything is removed.
    if (!store.listUsers().some(({ id }) => id === userId)) throw new ApiError('NOT_FOUND', 'There is no such user');
    store.removeUser(userId);
    chats.end(({ id }) => id === userId);
  }

  function listUsers(): ApiAuthorizedUser[] {
    const sessions = store.listSessions();
    return store.listUsers().map((user) => {
      // Sessions come with the last used first, so find gives the user's latest: with activity at
      // 100 and 200, last_active is 200. Without a session both fields are undefined.
      const session = sessions.find(({ user_id }) => user_id === user.id);
      return { ...user, last_active: session?.last_activity, session_id: session?.id };
    });
  }

  function listSessions(): ApiChannelSession[] {
    return store.listSessions().map((session) => {
      const { conversation, workspace } = context.conversations.getPlaced(session.conversation_id);
      return { ...session, agent_type: conversation.type, workspace };
    });
  }

  /** Settings are read for each message, so they hold from the next one on. */
  function changeSettings(platform: string, changes: Partial<ChannelPlatformSettings>): void {
    // The merge is shallow: a new assistant leaves default_model alone but replaces the old
    // assistant as a whole.
    store.saveSettings(platform, { ...store.readSettings(platform), ...changes });
  }

  // Runs on creation and again when the starter calls it, so resume has to bear being repeated.
  function connectEnabled(): void {
    for (const plugin of plugins.values()) plugin.resume();
  }

  connectEnabled();
  chats.resume();

  return {
    connectEnabled,
    pairing,
    test,
    disable,
    revoke,
    listUsers,
    listSessions,
    changeSettings,
    readSettings: store.readSettings,
    listPlugins: () => [...plugins.values()].map((plugin) => plugin.describe()),
    enable: (id: PlatformId, credentials?: Credentials) => getPlugin(id).enable(credentials),
  };
}
