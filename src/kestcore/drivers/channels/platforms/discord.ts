import { DiscordAPIError, REST } from '@discordjs/rest';
import {
  CloseCodes,
  managerToFetchingStrategyOptions,
  type SessionInfo,
  SimpleContextFetchingStrategy,
  WebSocketManager,
  WebSocketShard,
  type WebSocketShardDestroyOptions,
  WebSocketShardDestroyRecovery,
  WebSocketShardEvents,
} from '@discordjs/ws';
import { WebSocket } from 'ws';
import { z } from 'zod';
import { type IncomingMessage, type Link, type Platform, Refusal } from '../platform.ts';
import { readAddressSetting, readAnswer, toFailure } from './http.ts';

// The servers that the bot is in, messages there, direct messages, and the content of both.
const INTENTS = (1 << 0) | (1 << 9) | (1 << 12) | (1 << 15);
const WITHOUT_PREVIEWS = 1 << 2;
const NOWHERE =
  'The bot is in no Discord server yet, so nobody can find it. Invite it with the scope "bot" and the permissions View Channels, Send Messages, Send Messages in Threads and Read Message History.';
/** The bot may write here, but not read what was written before, and therefore not reply to it. */
const CANNOT_REPLY = 160_002;
const REFUSALS: Record<number, string> = {
  4004: 'Discord refused the token',
  4014: 'Used disallowed intents: enable the MESSAGE CONTENT intent of the bot',
};

const userSchema = z.object({
  id: z.string(),
  username: z.string(),
  global_name: z.string().nullish(),
  bot: z.boolean().optional(),
});
const textSchema = z.object({ content: z.string(), attachments: z.array(z.unknown()).default([]) });
/** What is forwarded stands beside the message, whose own text is then empty. */
const saidSchema = textSchema.extend({
  message_snapshots: z.array(z.object({ message: textSchema })).default([]),
});
const messageSchema = saidSchema.extend({
  id: z.string(),
  channel_id: z.string(),
  guild_id: z.string().optional(),
  author: userSchema,
  mentions: z.array(z.object({ id: z.string() })).default([]),
  mention_roles: z.array(z.string()).default([]),
  referenced_message: saidSchema.extend({ id: z.string(), author: z.object({ id: z.string() }) }).nullish(),
});
const postSchema = z.object({ id: z.string() });
const readySchema = z.object({ guilds: z.array(z.unknown()) });
const serverSchema = z.object({
  roles: z.array(z.object({ id: z.string(), tags: z.object({ bot_id: z.string().optional() }).optional() })),
});

/** By bot. A connection that resumes its session gets the messages that came while there was none. */
const sessions = new Map<string, SessionInfo | null>();
/** Each server has a role of the bot's name, which people mention as well. A resumed session does not tell them again. */
const ownRoles = new Set<string>();

export const platform: Platform = {
  test: async ({ token = '' }, signal) => (await identify(createRest(token), signal)).username,

  async connect({ token = '' }, link) {
    const rest = createRest(token);
    const bot = await identify(rest, link.signal);
    const shard = await createShard({ rest, token, botId: bot.id }, link);
    link.signal.throwIfAborted();
    link.signal.addEventListener('abort', () => void shard.destroy().catch(link.lose));
    shard.on(WebSocketShardEvents.Error, link.lose);
    shard.on(WebSocketShardEvents.Closed, (code) => REFUSALS[code] && link.lose(new Refusal(REFUSALS[code])));
    shard.on(WebSocketShardEvents.Dispatch, ({ t, d }) => {
      const message = t === 'MESSAGE_CREATE' ? readMessage(d, bot.id) : undefined;
      if (message) link.receive(message);
      if (t === 'READY' && readySchema.safeParse(d).data?.guilds.length === 0) link.warn(NOWHERE);
      if (t !== 'GUILD_CREATE') return;
      link.warn();
      for (const { id, tags } of serverSchema.safeParse(d).data?.roles ?? [])
        if (tags?.bot_id === bot.id) ownRoles.add(id);
    });
    await shard.connect();

    return {
      botUsername: bot.username,
      async send({ channel, order }, content, nonce) {
        // An agent's "@everyone" must ring nobody.
        const quiet = { allowed_mentions: { parse: [] }, flags: WITHOUT_PREVIEWS };
        const message = { content, nonce, enforce_nonce: true, ...quiet };
        // After any answer with the status 401, also one from somebody on the way, the client forgets its token.
        const post = (message_reference?: object) =>
          rest
            .setToken(token)
            .post(`/channels/${channel}/messages`, { body: { ...message, message_reference }, signal: link.signal });
        const reply = () =>
          post({ message_id: order, fail_if_not_exists: false }).catch((error: unknown) => {
            if (error instanceof DiscordAPIError && error.code === CANNOT_REPLY) return post();
            throw error;
          });
        return readAnswer(postSchema, await (order ? reply() : post()).catch(explain)).id;
      },
    };
  },
};

async function createShard({ rest, token, botId }: { rest: REST; token: string; botId: string }, link: Link) {
  let isOver = false;
  const manager = new WebSocketManager({
    rest,
    token,
    intents: INTENTS,
    shardCount: 1,
    retrieveSessionInfo: () => sessions.get(botId) ?? null,
    updateSessionInfo: (_, session) => void (isOver || sessions.set(botId, session)),
  });

  /** Left to itself, a shard connects again twice a second for ever, also after it was stopped. */
  class SingleUseShard extends WebSocketShard {
    override async destroy({ recover, reason = 'Discord closed the connection' }: WebSocketShardDestroyOptions = {}) {
      if (isOver) return;
      isOver = true;
      const canResume = recover === WebSocketShardDestroyRecovery.Resume;
      if (!canResume) sessions.delete(botId);
      link.lose(new Error(reason));
      // The library lets go of a socket that is still opening, whose failure would then end our process.
      const socket: unknown = Reflect.get(this, 'connection');
      if (socket instanceof WebSocket && socket.readyState === WebSocket.CONNECTING) {
        socket.on('error', link.lose).terminate();
      }
      await super.destroy({ code: canResume ? CloseCodes.Resuming : CloseCodes.Normal });
    }
  }
  const options = await managerToFetchingStrategyOptions(manager).catch(explain);
  return new SingleUseShard(new SimpleContextFetchingStrategy(manager, options), 0);
}

function createRest(token: string): REST {
  const api = readAddressSetting('discord');
  return new REST({ ...(api && { api }), retries: 0, hashSweepInterval: 0, handlerSweepInterval: 0 }).setToken(token);
}

async function identify(rest: REST, signal: AbortSignal) {
  return readAnswer(userSchema, await rest.get('/users/@me', { signal }).catch(explain));
}

function explain(error: unknown): never {
  if (!(error instanceof DiscordAPIError)) throw error;
  // Of a web page the client makes an error, too, but one without a code.
  throw toFailure(error.status, error.code === undefined ? undefined : error.message);
}

function readMessage(raw: unknown, botId: string): IncomingMessage | undefined {
  const message = messageSchema.safeParse(raw).data;
  if (!message || message.author.bot) return undefined;
  const { id, guild_id, author, channel_id: channel, referenced_message: original } = message;
  const roles = message.mention_roles.filter((role) => ownRoles.has(role));
  const isToBot = original?.author.id === botId;
  const isMentioned = roles.length > 0 || message.mentions.some((user) => user.id === botId);
  if (guild_id && !isMentioned && !isToBot) return undefined;
  const quotes = [...(isToBot || !original ? [] : [original, ...listForwarded(original)]), ...listForwarded(message)];
  const names = [`<@${botId}>`, `<@!${botId}>`, ...roles.map((role) => `<@&${role}>`)];
  return {
    id,
    userId: author.id,
    userName: author.global_name ?? author.username,
    chatId: channel,
    isGroup: guild_id !== undefined,
    text: names.reduce((rest, name) => rest.replaceAll(name, ''), message.content),
    repliesTo: original?.id,
    quoted: quotes
      .map(({ content }) => content)
      .join('\n')
      .trim(),
    hasFiles: [message, ...listForwarded(message)].some(({ attachments }) => attachments.length > 0),
    address: { channel, order: guild_id && id },
  };
}

/** Somebody else's words: a "yes" among them is no answer of the person's. */
function listForwarded({ message_snapshots }: z.infer<typeof saidSchema>) {
  return message_snapshots.map(({ message }) => message);
}
