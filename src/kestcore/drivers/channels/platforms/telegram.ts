import { setTimeout as delay } from 'node:timers/promises';
import { Api, HttpError } from 'grammy';
import type { Message, MessageEntity, Update, User } from 'grammy/types';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { splitCode, tellLink } from '../chat/text.ts';
import { type IncomingMessage, type Platform, RateLimit } from '../platform.ts';
import { readAddressSetting, toFailure } from './http.ts';

const POLL_SECONDS = 30;
/** Telegram's own programs send a longer text in pieces, which they end at a paragraph or a line where they can. */
const MAX_PIECE_LENGTH = 4_096;
const MIN_PIECE_LENGTH = MAX_PIECE_LENGTH / 2;
/** Within this time the next piece has come. Telegram's dates are in whole seconds. */
const PIECE_PAUSE_MS = 1_000;
const MAX_PIECE_GAP_SECONDS = 2;
/** Telegram reports as messages what somebody has done to the chat, and says nothing by it. */
const EVENTS = ['pinned_message', 'message_auto_delete_timer_changed', 'chat_background_set'];

export const platform: Platform = {
  test: async ({ token = '' }, signal) => (await createApi(token, signal).getMe()).username,

  async connect({ token = '', ...movedGroups }, link) {
    const api = createApi(token, link.signal);
    const bot = await api.getMe();
    // By their former ids: groups to which Telegram has given another one, as it does when they grow.
    const findFormer = (chat: string) =>
      Object.keys(movedGroups).find((former) => movedGroups[former] === chat) ?? chat;
    let offset: number | undefined;
    let album: string | undefined;

    // Asking beyond an update is what acknowledges it.
    async function poll(timeout: number): Promise<void> {
      let updates = await api.getUpdates({ offset, timeout, allowed_updates: ['message'] });
      while (joinPieces(updates).isOpen) {
        const { length } = updates;
        await delay(PIECE_PAUSE_MS, undefined, { signal: link.signal });
        updates = await api.getUpdates({ offset, allowed_updates: ['message'] });
        if (updates.length === length) break;
      }
      for (const message of joinPieces(updates).messages) {
        const isNextPicture = album && message.media_group_id === album && !message.caption;
        album = message.media_group_id;
        const incoming = isNextPicture ? undefined : readMessage(message, bot);
        if (incoming) link.receive({ ...incoming, chatId: findFormer(incoming.chatId) });
        if (message.migrate_to_chat_id) {
          movedGroups[message.chat.id] = String(message.migrate_to_chat_id);
          link.remember(movedGroups);
        }
      }
      const last = updates.at(-1);
      if (last) offset = last.update_id + 1;
    }
    async function keepPolling(): Promise<void> {
      while (!link.signal.aborted) await poll(POLL_SECONDS);
    }

    // Tells at once whether a webhook or another program has this bot.
    await poll(0);
    keepPolling().catch(link.lose);
    return {
      botUsername: bot.username,
      async send({ chat = '', topic, order }, text) {
        const { shown, entities } = formatCode(text);
        const place = movedGroups[chat] ?? chat;
        // What was written before the move has no number in the new group.
        const isThere = order && place === chat;
        const { message_id } = await api.sendMessage(place, shown, {
          entities,
          message_thread_id: topic ? Number(topic) : undefined,
          reply_parameters: isThere ? { message_id: Number(order), allow_sending_without_reply: true } : undefined,
          link_preview_options: { is_disabled: true },
        });
        return toId(place, message_id);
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
    const answer = await call(method, payload).catch((error: unknown) => {
      // It only says that the request failed.
      throw error instanceof HttpError ? error.error : error;
    });
    if (answer.ok) return answer;
    const waitSeconds = answer.parameters?.retry_after;
    throw waitSeconds ? new RateLimit(waitSeconds) : toFailure(answer.error_code, answer.description);
  });
  return api;
}

/** Each text as its writer sent it. While `isOpen`, the next piece of one may still be on its way. */
function joinPieces(updates: Update[]): { messages: Message[]; isOpen: boolean } {
  const messages: Message[] = [];
  /** By writer: a text that may go on, and its last piece. */
  const open = new Map<string, { whole: Message; last: Message }>();
  for (const { message } of updates) {
    if (!message) continue;
    const text = readText(message);
    const writer = `${message.chat.id} ${message.from?.id}`;
    const { whole, last } = open.get(writer) ?? {};
    const isNext = whole && last?.text && message.text && message.date - last.date <= MAX_PIECE_GAP_SECONDS;
    // Telegram takes away the line's end or the blank at which a text was cut.
    if (isNext) whole.text += (last.text?.length === MAX_PIECE_LENGTH ? '' : '\n') + text;
    else messages.push({ ...message, text });
    const joined = isNext ? whole : messages.at(-1);
    if (joined && message.text && message.text.length >= MIN_PIECE_LENGTH) {
      open.set(writer, { whole: joined, last: message });
    } else open.delete(writer);
  }
  return { messages, isOpen: open.size > 0 };
}

/** Blocks of code are marked beside the text, so nothing in it can be taken as markup, or refused as a wrong one. */
function formatCode(text: string): { shown: string; entities: MessageEntity[] } {
  const entities: MessageEntity[] = [];
  let shown = '';
  for (const { content, marks, language } of splitCode(text)) {
    if (shown) shown += '\n';
    if (marks && content) {
      entities.push({ type: 'pre', offset: shown.length, length: content.length, language: language || undefined });
    }
    shown += content;
  }
  return { shown, entities };
}

function readMessage(message: Message, bot: User): IncomingMessage | undefined {
  // Somebody who writes in the name of a group or channel has no identity of their own.
  if (!message.from || message.from.is_bot || message.sender_chat) return undefined;
  if (EVENTS.some((event) => event in message)) return undefined;
  const { from, chat, text = '', caption, quote, forward_origin } = message;
  const mention = new RegExp(`@${bot.username}\\b`, 'i');
  // In a topic, each message that replies to nothing "replies" to the notice of the topic's beginning.
  const original = message.reply_to_message?.forum_topic_created ? undefined : message.reply_to_message;
  const isToBot = original?.from?.id === bot.id;
  const isGroup = chat.type !== 'private';
  const topic = message.is_topic_message ? String(message.message_thread_id) : undefined;
  if (isGroup && !mention.test(text) && !isToBot) return undefined;
  return {
    id: `${bot.id}:${chat.id}:${message.message_id}`,
    userId: String(from.id),
    userName: [from.first_name, from.last_name].filter(Boolean).join(' '),
    chatId: String(chat.id),
    isGroup,
    thread: topic,
    // Somebody else's words: a "yes" among them is no answer of the person's.
    text: forward_origin ? '' : text.replace(mention, ''),
    repliesTo: original && toId(chat.id, original.message_id),
    quoted: forward_origin ? text : (quote?.text ?? (isToBot || !original ? undefined : readText(original))),
    hasFiles: caption !== undefined,
    address: { chat: String(chat.id), topic, order: isGroup ? String(message.message_id) : undefined },
  };
}

/** The text of a message or picture, with the addresses that lie behind its words. */
function readText(message: Message): string {
  const { text = message.caption ?? '', entities = message.caption_entities ?? [] } = message;
  return entities.reduceRight((rest, entity) => {
    if (entity.type !== 'text_link') return rest;
    const [start, end] = [entity.offset, entity.offset + entity.length];
    return rest.slice(0, start) + tellLink(rest.slice(start, end), entity.url) + rest.slice(end);
  }, text);
}

function toId(chat: string | number, messageId: number): string {
  return `${chat}:${messageId}`;
}
