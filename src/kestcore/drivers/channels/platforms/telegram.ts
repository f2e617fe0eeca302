import { Api } from 'grammy';
import type { Update, User } from 'grammy/types';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { type IncomingMessage, type Platform, RateLimit } from '../platform.ts';
import { readAddressSetting, toFailure } from './http.ts';

const POLL_SECONDS = 30;

export const platform: Platform = {
  test: async ({ token = '' }, signal) => (await createApi(token, signal).getMe()).username,

  async connect({ token = '' }, link) {
    const api = createApi(token, link.signal);
    const bot = await api.getMe();
    let offset: number | undefined;

    // Asking beyond an update is what acknowledges it.
    async function poll(timeout: number): Promise<void> {
      for (const update of await api.getUpdates({ offset, timeout, allowed_updates: ['message'] })) {
        const message = readMessage(update, bot);
        if (message) link.receive(message);
        offset = update.update_id + 1;
      }
    }
    async function keepPolling(): Promise<void> {
      while (!link.signal.aborted) await poll(POLL_SECONDS);
    }

    // Tells at once whether a webhook or another program has this bot.
    await poll(0);
    keepPolling().catch(link.lose);
    return {
      botUsername: bot.username,
      async send({ chat = '', topic }, text) {
        await api.sendMessage(chat, text, { message_thread_id: topic ? Number(topic) : undefined });
      },
    };
  },
};

function createApi(token: string, signal: AbortSignal): Api {
  const api = new Api(token, {
    apiRoot: readAddressSetting('telegram'),
    timeoutSeconds: 2 * POLL_SECONDS,
    fetch: (url: string, init: RequestInit) =>
      limitAnswers()(url, { ...init, signal: AbortSignal.any([signal, AbortSignal.timeout(2_000 * POLL_SECONDS)]) }),
  });
  api.config.use(async (call, method, payload) => {
    const answer = await call(method, payload);
    if (answer.ok) return answer;
    const waitSeconds = answer.parameters?.retry_after;
    throw waitSeconds ? new RateLimit(waitSeconds) : toFailure(answer.error_code, answer.description);
  });
  return api;
}

function readMessage({ message }: Update, bot: User): IncomingMessage | undefined {
  // Somebody who writes in the name of a group or channel has no identity of their own.
  if (!message?.from || message.from.is_bot || message.sender_chat) return undefined;
  const { from, chat, caption } = message;
  const text = message.text ?? caption ?? '';
  const mention = new RegExp(`@${bot.username}\\b`, 'i');
  const isAddressed = chat.type === 'private' || mention.test(text) || message.reply_to_message?.from?.id === bot.id;
  if (!isAddressed) return undefined;
  return {
    id: `${bot.id}:${chat.id}:${message.message_id}`,
    userId: String(from.id),
    userName: [from.first_name, from.last_name].filter(Boolean).join(' '),
    chatId: String(chat.id),
    isGroup: chat.type !== 'private',
    text: text.replace(mention, ''),
    hasFiles: caption !== undefined,
    address: { chat: String(chat.id), topic: message.is_topic_message ? String(message.message_thread_id) : undefined },
  };
}
