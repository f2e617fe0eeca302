import { SocketModeClient } from '@slack/socket-mode';
import { LogLevel, WebAPIPlatformError, WebAPIRateLimitedError, WebClient } from '@slack/web-api';
import { z } from 'zod';
import { parseJson } from '../../../../common/values.ts';
import { getProxyDispatcher } from '../../../base/socket-proxy.ts';
import { splitCode } from '../chat/text.ts';
import { type IncomingMessage, type Platform, RateLimit, Refusal } from '../platform.ts';
import { REQUEST_TIMEOUT_MS, readAddressSetting, readAnswer, SILENT_LOGGER } from './http.ts';

const TO_WRITE = 'chat:write';
const TO_HEAR = ['im:history', 'app_mentions:read'];
const SHARED =
  'Another program is connected with the same tokens, perhaps Orvel Rure on another computer. Each gets only some of the messages.';
const PASSING_ERRORS = ['internal_error', 'fatal_error', 'service_unavailable', 'request_timeout', 'ratelimited'];
/** The client gives a web page that came in place of an answer as the error, too. */
const codeSchema = z.string().regex(/^\w+$/);
const ENTITIES = [
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
] as const;
/** What Slack has made of an address, and of a name such as "notes.md" that looks like one. */
const LINK = /<(?:(?:https?:\/\/|mailto:)([^|>]+)\|\1|(https?:\/\/[^|>]+))>/g;

/** Slack's first frame counts the sockets that share this app's messages. */
const greetingSchema = z.object({ type: z.literal('hello'), num_connections: z.number().default(1) });
/** The bots that were connected before: Slack may still count a socket that they have lost. */
const formerBots = new Set<string | undefined>();

const logger = { ...SILENT_LOGGER, setLevel() {}, setName() {}, getLevel: () => LogLevel.ERROR };

const eventSchema = z.object({
  type: z.string(),
  subtype: z.enum(['file_share', 'thread_broadcast']).optional(),
  bot_id: z.never().optional(),
  user: z.string(),
  user_profile: z.object({ real_name: z.string().optional() }).optional(),
  channel: z.string(),
  channel_type: z.string().optional(),
  ts: z.string(),
  thread_ts: z.string().optional(),
  text: z.string().default(''),
  files: z.array(z.unknown()).default([]),
  /** Among them the messages that are shared with this one. */
  attachments: z.array(z.object({ text: z.string().nullish() })).default([]),
});

export const platform: Platform = {
  test: async ({ token }) => (await identify(createWebClient(token))).bot.user,

  async connect({ token, app_token: appToken = '' }, link) {
    const web = createWebClient(token);
    const { bot, lack } = await identify(web);
    link.signal.throwIfAborted();

    const socket = new SocketModeClient({
      appToken,
      logger,
      autoReconnectEnabled: false,
      clientOptions: readClientOptions(),
      dispatcher: getProxyDispatcher(),
    });
    link.signal.addEventListener('abort', () => void socket.disconnect());
    socket.on('disconnected', () => link.lose(new Error('Slack closed the connection')));
    socket.on('slack_event', async ({ ack, body }: { ack(): Promise<void>; body?: { event?: unknown } }) => {
      try {
        const message = readMessage(body?.event, bot.user_id);
        if (message) link.receive(message);
        await ack();
      } catch (error) {
        link.lose(error);
      }
    });
    socket.on('ws_message', (frame: unknown) => {
      const greeting = greetingSchema.safeParse(parseJson(String(frame))).data;
      if (!greeting) return;
      const isShared = greeting.num_connections > 1 && !formerBots.has(bot.user_id);
      formerBots.add(bot.user_id);
      link.warn([lack, isShared && SHARED].filter(Boolean).join('\n'));
    });
    await socket.start().catch(explain('The App-Level Token was refused'));

    return {
      botUsername: bot.user,
      async send({ channel = '', thread, person }, text) {
        // Slack would show the language as the first line of the code.
        const shown = splitCode(text).map(({ content, marks }) => (marks ? `\`\`\`\n${content}\n\`\`\`` : content));
        // Unescaped, an agent's "<!channel>" would ring everybody.
        const escaped = ENTITIES.reduce((rest, [sign, entity]) => rest.replaceAll(sign, entity), shown.join('\n'));
        const message = { channel, thread_ts: thread, text: person ? `<@${person}> ${escaped}` : escaped };
        const withoutPreviews = { unfurl_links: false, unfurl_media: false };
        return (await web.chat.postMessage({ ...message, ...withoutPreviews }).catch(explain())).ts;
      },
    };
  },
};

async function identify(web: WebClient) {
  const bot = await web.auth.test().catch(explain());
  const { scopes } = bot.response_metadata ?? {};
  const missing = scopes ? [TO_WRITE, ...TO_HEAR].filter((scope) => !scopes.includes(scope)) : [];
  const lack =
    missing.length > 0 &&
    `The Slack app lacks the bot scopes ${missing.join(', ')}. Add them, the events message.im and app_mention, and the "Messages Tab" in App Home, and install it again.`;
  // A bot that hears only mentions, or only direct messages, may be meant so.
  if (lack && (missing.includes(TO_WRITE) || TO_HEAR.every((scope) => missing.includes(scope))))
    throw new Refusal(lack);
  return { bot, lack };
}

function readClientOptions() {
  const address = readAddressSetting('slack');
  const patience = { retryConfig: { retries: 0 }, rejectRateLimitedCalls: true, timeout: REQUEST_TIMEOUT_MS };
  return { ...patience, ...(address && { slackApiUrl: `${address}/` }) };
}

function createWebClient(token: string | undefined): WebClient {
  return new WebClient(token, { ...readClientOptions(), logger });
}

function explain(lead = 'Slack refused'): (error: unknown) => never {
  return (error) => {
    if (error instanceof WebAPIRateLimitedError) throw new RateLimit(error.retryAfter);
    if (!(error instanceof WebAPIPlatformError)) throw error;
    const code = readAnswer(codeSchema, error.data.error);
    throw PASSING_ERRORS.includes(code) ? error : new Refusal(`${lead}: ${code}`);
  };
}

function readMessage(raw: unknown, botId: string | undefined): IncomingMessage | undefined {
  const event = eventSchema.safeParse(raw).data;
  const isDirect = event?.type === 'message' && event.channel_type === 'im';
  if (!event || event.user === botId || !(isDirect || event.type === 'app_mention')) return undefined;
  const { channel, ts, thread_ts } = event;
  const thread = isDirect ? thread_ts : (thread_ts ?? ts);
  return {
    id: `${channel}:${ts}`,
    userId: event.user,
    userName: event.user_profile?.real_name,
    chatId: channel,
    isGroup: !isDirect,
    text: readText(event.text.replaceAll(`<@${botId}>`, '')),
    quoted: event.attachments.flatMap(({ text }) => (text ? readText(text) : [])).join('\n'),
    hasFiles: event.files.length > 0,
    thread,
    address: { channel, thread, person: isDirect ? undefined : event.user },
  };
}

function readText(text: string): string {
  return ENTITIES.reduceRight((rest, [sign, entity]) => rest.replaceAll(entity, sign), text.replace(LINK, '$1$2'));
}
