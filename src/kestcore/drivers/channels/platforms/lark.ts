import { z } from 'zod';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { tellLink } from '../chat/text.ts';
import { type Credentials, type IncomingMessage, type Platform, Refusal } from '../platform.ts';
import { cacheToken, readAddressSetting, requestJson, SILENT_LOGGER } from './http.ts';

/** Feishu and Lark are one product under two names, and an application belongs to one of them. */
const DOMAINS = ['https://open.feishu.cn', 'https://open.larksuite.com'];
/** Lark sends these with the status 400, like a refusal. */
const RATE_LIMIT_CODES: unknown[] = [99991400, 230020];
const PONG_TIMEOUT_SECONDS = 30;

const answerSchema = z.looseObject({ code: z.number(), msg: z.string().optional() });
const postSchema = z.object({ data: z.object({ message_id: z.string() }) });
const tokenSchema = z.object({ tenant_access_token: z.string(), expire: z.number() });
const botSchema = z.object({ bot: z.object({ open_id: z.string(), app_name: z.string().optional() }) });
const eventSchema = z.object({
  sender: z.object({ sender_type: z.literal('user'), sender_id: z.object({ open_id: z.string() }) }),
  message: z.object({
    message_id: z.string(),
    parent_id: z.string().optional(),
    chat_id: z.string(),
    chat_type: z.string(),
    content: z.string(),
    mentions: z
      .array(z.object({ key: z.string(), name: z.string().optional(), id: z.object({ open_id: z.string() }) }))
      .default([]),
  }),
});
const pieceSchema = z.object({
  tag: z.string().optional(),
  text: z.string().optional(),
  href: z.string().optional(),
  /** Of a mention: its key, as it stands in a plain text. */
  user_id: z.string().optional(),
});
const contentSchema = z.object({
  text: z.string().optional(),
  title: z.string().optional(),
  /** The lines of a formatted message. */
  content: z.array(z.array(pieceSchema)).optional(),
});

export const platform: Platform = {
  test: async (credentials, signal) => (await signIn(credentials, signal)).bot.app_name,

  async connect(credentials, link) {
    const { app_id: appId = '', app_secret: appSecret, encrypt_key, verification_token } = credentials;
    const { domain, bot, call } = await signIn(credentials, link.signal);
    link.remember({ domain });
    const { EventDispatcher, WSClient } = await import('@larksuiteoapi/node-sdk');
    link.signal.throwIfAborted();

    const ready = Promise.withResolvers<void>();
    const client = new WSClient({
      appId,
      appSecret,
      domain,
      logger: SILENT_LOGGER,
      wsConfig: { pingTimeout: PONG_TIMEOUT_SECONDS },
      onReady: ready.resolve,
      onError: link.lose,
      onReconnecting: () => link.lose(new Error('Lark closed the connection')),
    });
    link.signal.addEventListener('abort', () => client.close({ force: true }));
    const keys = { encryptKey: encrypt_key, verificationToken: verification_token };
    const eventDispatcher = new EventDispatcher({ ...keys, logger: SILENT_LOGGER }).register({
      'im.message.receive_v1'(event) {
        const message = readMessage(event, bot.open_id);
        if (message) link.receive(message);
      },
    });
    await client.start({ eventDispatcher });
    await ready.promise;

    return {
      botUsername: bot.app_name,
      async send({ chat, order }, text, uuid) {
        // An agent's "<at user_id="all">" must ring nobody: unseen, a sign breaks it up.
        const content = JSON.stringify({ text: text.replace(/<(?=at\b)/gi, '<\u200b') });
        const message = { msg_type: 'text', content, uuid };
        const post = () => call('im/v1/messages?receive_id_type=chat_id', { receive_id: chat, ...message });
        // Who has withdrawn their message meanwhile still gets the answer.
        const reply = () =>
          call(`im/v1/messages/${order}/reply`, message).catch((error: unknown) => {
            if (error instanceof Refusal) return post();
            throw error;
          });
        return postSchema.safeParse(await (order ? reply() : post())).data?.data.message_id;
      },
    };
  },
};

async function signIn({ app_id, app_secret, domain: known }: Credentials, signal: AbortSignal) {
  const domains = readAddressSetting('lark')?.split(',') ?? DOMAINS;
  const failures: unknown[] = [];
  for (const domain of known && domains.includes(known) ? [known] : domains) {
    const getToken = cacheToken(async () => {
      const answer = await callApi(domain, 'auth/v3/tenant_access_token/internal', {
        signal,
        body: { app_id, app_secret },
      });
      const { tenant_access_token: token, expire: lifeSeconds } = tokenSchema.parse(answer);
      return { token, lifeSeconds };
    });
    const call = async (path: string, body?: object) =>
      callApi(domain, path, { signal, body, headers: { authorization: `Bearer ${await getToken()}` } });
    try {
      return { domain, call, ...botSchema.parse(await call('bot/v3/info')) };
    } catch (error) {
      failures.push(error);
    }
  }
  // A refusal means nothing while the other domain could not be asked.
  throw failures.find((failure) => !(failure instanceof Refusal)) ?? failures[0];
}

async function callApi(domain: string, path: string, request: Parameters<typeof requestJson>[2]) {
  const isRateLimit = (answer: unknown) => isRecord(answer) && RATE_LIMIT_CODES.includes(answer.code);
  const answer = await requestJson(`${domain}/open-apis/${path}`, answerSchema, { ...request, isRateLimit });
  if (answer.code !== 0) throw new Refusal(answer.msg ?? `Lark refused with code ${answer.code}`);
  return answer;
}

function readMessage(raw: unknown, botId: string): IncomingMessage | undefined {
  const event = eventSchema.safeParse(raw).data;
  if (!event) return undefined;
  const { message_id, parent_id, chat_id, chat_type, content, mentions } = event.message;
  const isGroup = chat_type !== 'p2p';
  if (isGroup && !mentions.some(({ id }) => id.open_id === botId)) return undefined;
  const body = contentSchema.safeParse(parseJson(content)).data;
  const lines = body?.content?.map((line) => line.map(wordPiece).join('')) ?? [];
  const written = body?.text ?? [body?.title, ...lines].filter((line) => line !== undefined).join('\n');
  const text = mentions.reduce(
    (rest, { key, id, name }) => rest.replace(key, id.open_id === botId ? '' : `@${name}`),
    written,
  );
  return {
    id: message_id,
    userId: event.sender.sender_id.open_id,
    chatId: chat_id,
    isGroup,
    text,
    hasFiles: body?.content?.flat().some(({ tag }) => tag === 'img' || tag === 'media'),
    repliesTo: parent_id,
    address: { chat: chat_id, order: isGroup ? message_id : undefined },
  };
}

function wordPiece({ text, href, user_id: mention = '' }: z.infer<typeof pieceSchema>): string {
  return text === undefined ? mention : tellLink(text, href);
}
