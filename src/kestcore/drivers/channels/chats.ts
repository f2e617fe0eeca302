import { createSerialQueue } from '../../../common/serial-queue.ts';
import { errorMessage } from '../../../common/values.ts';
import { driveTurn, readReply } from '../../running/sessions/driven-turn.ts';
import { CATALOGUE, type PlatformId } from './catalogue.ts';
import { openConversation } from './chat/conversation.ts';
import { type ChatRequests, followRequests } from './chat/requests.ts';
import { cutText, withoutThinking } from './chat/text.ts';
import type { ChannelContext } from './parts.ts';
import type { IncomingMessage, ReplyAddress } from './platform.ts';
import type { UserRow } from './store.ts';

const BUSY =
  'The assistant is still at work on something else, or waits for an answer in Orvel Rure. Your message comes next.';
const INTERRUPTED = 'The answer was interrupted because Orvel Rure stopped. Write again to go on.';

/** A message and how far it has come. Saved at each step, so that a restart neither loses nor repeats it. */
interface Work {
  user: UserRow;
  message: IncomingMessage;
  turn?: { conversationId: string; turnId: string };
  /** What is left to send of the answer. */
  parts?: string[];
}

/** One user in one chat. */
interface Chat {
  user: UserRow;
  inTurn: ReturnType<typeof createSerialQueue>;
  /** Keeps a question and the answer after it in order. */
  inOrder: ReturnType<typeof createSerialQueue>;
  ending: AbortController;
  signal: AbortSignal;
  running?: Work['turn'];
  /** Those of the last turn, which still know a late answer. */
  requests?: ChatRequests;
}

type Send = (platform: PlatformId, address: ReplyAddress, text: string, signal: AbortSignal) => Promise<void>;

/** Serves the messages of authorised users, in each chat one after the other. */
export function createChats(context: ChannelContext, send: Send) {
  const { messages, secrets, sessions, stopping, store } = context;
  const chats = new Map<string, Chat>();

  function findChat({ user, message }: Work): Chat {
    const key = `${user.id} ${message.chatId}`;
    const ending = new AbortController();
    const chat = chats.get(key) ?? {
      user,
      inTurn: createSerialQueue(),
      inOrder: createSerialQueue(),
      ending,
      signal: AbortSignal.any([ending.signal, stopping]),
    };
    chats.set(key, chat);
    return chat;
  }

  function save(work: Work, changes: Partial<Work>): void {
    Object.assign(work, changes);
    store.saveWork(work.user.platform_type, work.message.id, secrets.seal(JSON.stringify(work)));
  }

  function accept(user: UserRow, incoming: IncomingMessage): void {
    const work = { user, message: { ...incoming, text: incoming.text.trim() } };
    if (findChat(work).requests?.take(work.message.text)) return;
    save(work, {});
    enqueue(work);
  }

  function enqueue(work: Work): void {
    const chat = findChat(work);
    const platform = work.user.platform_type;
    chat
      .inTurn(() => serve(chat, work))
      .catch(
        (error: unknown) =>
          chat.signal.aborted || console.warn(`[channels] An answer on ${platform} was lost: ${errorMessage(error)}`),
      )
      .then(() => stopping.aborted || store.saveWork(platform, work.message.id, null))
      .catch((error: unknown) => console.error('[channels] A message could not be marked as served:', error));
  }

  async function serve(chat: Chat, work: Work): Promise<void> {
    const platform = chat.user.platform_type;
    chat.signal.throwIfAborted();
    if (!work.parts) {
      // A turn that began before a restart is not run again: it may have done things already.
      const answer = work.turn ? wordAnswer(work.turn, INTERRUPTED) : await converse(chat, work).catch(errorMessage);
      chat.signal.throwIfAborted();
      save(work, { parts: cutText(answer, CATALOGUE[platform]) });
    }
    for (const part of work.parts ?? []) {
      await chat.inOrder(() => send(platform, work.message.address, part, chat.signal));
      save(work, { parts: work.parts?.slice(1) });
    }
  }

  async function converse(chat: Chat, work: Work): Promise<string> {
    const { text, hasFiles, chatId, isGroup, address } = work.message;
    if (text === '') return 'Only text messages can be read here.';
    const platform = chat.user.platform_type;
    const { hasMarkup } = CATALOGUE[platform];
    const conversationId = await openConversation(context, chat.user, chatId);

    async function say(question: string): Promise<boolean> {
      const parts = cutText(question, CATALOGUE[platform]);
      try {
        await Promise.all(parts.map((part) => chat.inOrder(() => send(platform, address, part, chat.signal))));
        return true;
      } catch (error) {
        console.warn(`[channels] A question on ${platform} was lost: ${errorMessage(error)}`);
        return false;
      }
    }

    if (hasFiles) void say('Only the text of your message was passed on, without what was attached to it.');

    let isWaiting = false;
    using turn = new DisposableStack();
    turn.defer(() => delete chat.running);
    const { outcome, turnId } = await driveTurn(
      sessions,
      conversationId,
      { content: text, origin: 'channel' },
      {
        signal: chat.signal,
        onWaiting() {
          if (!isWaiting) void say(BUSY);
          isWaiting = true;
        },
        onBegin({ turnId }) {
          save(work, { turn: { conversationId, turnId } });
          chat.running = { conversationId, turnId };
          chat.requests = turn.use(followRequests(sessions, conversationId, say, { isGroup, hasMarkup }));
          // The user was revoked in the very moment in which the turn began.
          if (chat.signal.aborted) sessions.cancel(conversationId, turnId);
        },
      },
    );
    const remark =
      outcome.state === 'error' ? outcome.error.message : outcome.state === 'stopped' ? 'The answer was stopped.' : '';
    return wordAnswer({ conversationId, turnId }, remark) || 'The assistant finished without a word.';
  }

  function wordAnswer({ conversationId, turnId }: NonNullable<Work['turn']>, remark: string): string {
    return [withoutThinking(readReply(messages, conversationId, turnId)), remark].filter(Boolean).join('\n\n');
  }

  /** Stops serving these users at once: their turns end, and what waits is dropped. */
  function end(isMeant: (user: UserRow) => boolean): void {
    for (const [key, { user, ending, running }] of chats) {
      if (!isMeant(user)) continue;
      chats.delete(key);
      ending.abort();
      if (running) sessions.cancel(running.conversationId, running.turnId);
    }
  }

  /** Takes up what the last process left unfinished. */
  function resume(): void {
    for (const sealed of store.listWork()) {
      try {
        const work: Work = JSON.parse(secrets.open(sealed));
        const { platform_type, platform_user_id, id } = work.user;
        const isServed =
          store.findUser(platform_type, platform_user_id)?.id === id && store.findPlugin(platform_type)?.is_enabled;
        if (isServed) enqueue(work);
        else store.saveWork(platform_type, work.message.id, null);
      } catch (error) {
        console.warn(`[channels] A waiting message cannot be read: ${errorMessage(error)}`);
      }
    }
  }

  return { accept, end, resume };
}
