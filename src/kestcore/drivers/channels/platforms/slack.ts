import { SocketModeClient } from '@slack/socket-mode';
import { LogLevel, WebAPIPlatformError, WebAPIRateLimitedError, WebClient } from '@slack/web-api';
import { z } from 'zod';
import { getProxyDispatcher } from '../../../base/socket-proxy.ts';
import { type IncomingMessage, type Platform, RateLimit, Refusal } from '../platform.ts';
import { REQUEST_TIMEOUT_MS, readAddressSetting, SILENT_LOGGER } from './http.ts';

const PASSING_ERRORS = ['internal_error', 'fatal_error', 'service_unavailable', 'request_timeout', 'ratelimited'];
const ENTITIES = [
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
] as const;
/** What Slack has made of an address, and of a name such as "notes.md" that looks like one. */
const LINK = /<(?:(?:https?:\/\/|mailto:)([^|>]+)\|\1|(https?:\/\/[^|>]+))>/g;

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
});

export const platform: Platform = {
  test: async ({ token }) => (await createWebClient(token).auth.test().catch(explain())).user,

  async connect({ token, app_token: appToken = '' }, link) {
    const web = createWebClient(token);
    const bot = await web.auth.test().catch(explain());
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
    await socket.start().catch(explain('The App-Level Token was refused'));

    return {
      botUsername: bot.user,
      async send({ channel = '', thread }, text) {
        // Unescaped, an agent's "<!channel>" would ring everybody.
        const escaped = ENTITIES.reduce((rest, [sign, entity]) => rest.replaceAll(sign, entity), text);
        await web.chat.postMessage({ channel, thread_ts: thread, text: escaped }).catch(explain());
      },
    };
  },
};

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
    const isRefusal = error instanceof WebAPIPlatformError && !PASSING_ERRORS.includes(error.data.error);
    throw isRefusal ? new Refusal(`${lead}: ${error.data.error}`) : error;
  };
}

function readMessage(raw: unknown, botId: string | undefined): IncomingMessage | undefined {
  const event = eventSchema.safeParse(raw).data;
  const isDirect = event?.type === 'message' && event.channel_type === 'im';
  if (!event || event.user === botId || !(isDirect || event.type === 'app_mention')) return undefined;
  const { channel, ts, thread_ts } = event;
  const text = event.text.replaceAll(`<@${botId}>`, '').replace(LINK, '$1$2');
  return {
    id: `${channel}:${ts}`,
    userId: event.user,
    userName: event.user_profile?.real_name,
    chatId: channel,
    isGroup: !isDirect,
    text: ENTITIES.reduceRight((rest, [sign, entity]) => rest.replaceAll(entity, sign), text),
    hasFiles: event.files.length > 0,
    address: { channel, thread: isDirect ? thread_ts : (thread_ts ?? ts) },
  };
}
