import { createSerialQueue } from '../../../common/serial-queue.ts';
import { errorMessage } from '../../../common/values.ts';
import { driveTurn, readReply } from '../../running/sessions/driven-turn.ts';
import { RETRYING } from '../../running/sessions/service.ts';
import { CATALOGUE, type PlatformId } from './catalogue.ts';
import { openConversation } from './chat/conversation.ts';
import { type ChatRequests, followRequests, isYesOrNo } from './chat/requests.ts';
import { cutText } from './chat/text.ts';
import type { ChannelContext } from './parts.ts';
import type { IncomingMessage, ReplyAddress } from './platform.ts';
import type { UserRow } from './store.ts';

const BUSY =
  'The assistant is still at work on something else, or waits for an answer in Orvel Rure. Your message comes next.';
const BUSY_ELSEWHERE = 'The assistant is still at work in another thread. Your message comes next.';
const ASKED_ELSEWHERE = 'The question is in another thread. Please answer it there.';
const ASKED_SOMEBODY_ELSE = 'That question was not for you, so your answer was not passed on.';
const STOP = /^\/?stop[.!]?$/i;
const PROVIDER_SILENT = 'The model does not answer at the moment. The assistant goes on trying.';
/** A short disturbance is not worth a message. */
const ATTEMPTS_UNTOLD = 2;
const STOPPED = 'The answer was stopped.';
const INTERRUPTED = 'The answer was interrupted because Orvel Rure stopped. Write again to go on.';

/** A message and how far it has come. Saved at each step, so that a restart neither loses nor repeats it. */
interface Work {
  user: UserRow;
  message: IncomingMessage;
  turn?: { conversationId: string; turnId: string; saidBefore?: string };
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
  /** What is not served yet, the first one being served. Its controller withdraws what has not begun. */
  open: Map<Work, AbortController>;
  /** The requests of the last turn, which still know a late answer. */
  requests?: ChatRequests;
}

type Send = (
  platform: PlatformId,
  address: ReplyAddress,
  text: string,
  signal: AbortSignal,
) => Promise<string | undefined>;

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
      open: new Map(),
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
    const chat = findChat(work);
    if (STOP.test(work.message.text)) stop(chat, work.message);
    else if (!takeAnswer(chat, work.message)) {
      save(work, {});
      enqueue(work);
    }
  }

  /** A wrong order needs a way out, also one that has not begun. Else the next would begin as the first is stopped. */
  function stop(chat: Chat, { thread, chatId, address }: IncomingMessage): void {
    const open = [...chat.open];
    const ofThread = open.filter(([{ message }]) => message.thread === thread);
    for (const [{ turn }, withdrawal] of ofThread.length > 0 ? ofThread : open.slice(0, 1)) {
      if (turn) sessions.cancel(turn.conversationId, turn.turnId);
      else withdrawal.abort(new Error(STOPPED));
    }
    if (open.length === 0) {
      // Somebody may have begun a turn in a window, or the agent went on by itself.
      const conversationId = store.findSession(chat.user.id, chatId)?.conversation_id;
      const isRunning = conversationId && sessions.cancel(conversationId, undefined).runtime.is_processing;
      void say(chat, address, isRunning ? STOPPED : 'Nothing is running here.');
    }
  }

  /** False for a message, which waits its turn. An answer counts only where it was asked for, and by whom. */
  function takeAnswer(chat: Chat, { text, thread, repliesTo, address }: IncomingMessage): boolean {
    // Ids are the platform's, so no question of another chat has this one.
    const isForAnother = (other: Chat) =>
      other !== chat && repliesTo !== undefined && other.requests?.isAsking(repliesTo);
    if ([...chats.values()].some(isForAnother)) {
      void say(chat, address, ASKED_SOMEBODY_ELSE);
      return true;
    }
    const [served] = chat.open.keys();
    // A thread may also have been begun at the question, to answer it.
    const isInPlace = !served || served.message.thread === thread || (thread && chat.requests?.isAsking(thread));
    if (isInPlace) return chat.requests?.take(text, repliesTo) === true;
    const isAnswer = chat.requests?.isAsking() === true && isYesOrNo(text);
    void say(chat, address, isAnswer ? ASKED_ELSEWHERE : BUSY_ELSEWHERE);
    return isAnswer;
  }

  function enqueue(work: Work): void {
    const chat = findChat(work);
    const platform = work.user.platform_type;
    const withdrawal = new AbortController();
    chat.open.set(work, withdrawal);
    chat
      .inTurn(() => serve(chat, work, AbortSignal.any([chat.signal, withdrawal.signal])))
      .catch(
        (error: unknown) =>
          chat.signal.aborted || console.warn(`[channels] An answer on ${platform} was lost: ${errorMessage(error)}`),
      )
      .finally(() => chat.open.delete(work))
      .then(() => stopping.aborted || store.saveWork(platform, work.message.id, null))
      .catch((error: unknown) => console.error('[channels] A message could not be marked as served:', error));
  }

  async function serve(chat: Chat, work: Work, signal: AbortSignal): Promise<void> {
    const platform = chat.user.platform_type;
    chat.signal.throwIfAborted();
    if (!work.parts) {
      // A turn that began before a restart is not run again: it may have done things already.
      const answer = work.turn
        ? wordAnswer(work.turn, INTERRUPTED)
        : await converse(chat, work, signal).catch(errorMessage);
      chat.signal.throwIfAborted();
      save(work, { parts: cutText(answer, CATALOGUE[platform]) });
    }
    for (const part of work.parts ?? []) {
      await chat.inOrder(() => send(platform, work.message.address, part, chat.signal));
      save(work, { parts: work.parts?.slice(1) });
    }
  }

  /** Resolves to the ids of its messages, or to nothing when it is lost. */
  async function say({ user, inOrder, signal }: Chat, address: ReplyAddress, text: string) {
    const platform = user.platform_type;
    try {
      const parts = cutText(text, CATALOGUE[platform]);
      const ids = await Promise.all(parts.map((part) => inOrder(() => send(platform, address, part, signal))));
      return ids.filter((id) => id !== undefined);
    } catch (error) {
      console.warn(`[channels] A question or notice on ${platform} was lost: ${errorMessage(error)}`);
      return undefined;
    }
  }

  async function converse(chat: Chat, work: Work, signal: AbortSignal): Promise<string> {
    signal.throwIfAborted();
    const { text, quoted, hasFiles, chatId, isGroup, address } = work.message;
    if (text === '' && !quoted) return 'Only text messages can be read here.';
    const platform = chat.user.platform_type;
    const { hasMarkup } = CATALOGUE[platform];
    const conversationId = await openConversation(context, chat.user, chatId);

    if (hasFiles)
      void say(chat, address, 'Only the text of your message was passed on, without what was attached to it.');

    const quote = quoted && `This refers to:\n${quoted.replace(/^/gm, '> ')}`;
    let isWaiting = false;
    let isSilent = false;
    using turn = new DisposableStack();
    const { outcome, turnId } = await driveTurn(
      sessions,
      conversationId,
      { content: [text, quote].filter(Boolean).join('\n\n'), origin: 'channel' },
      {
        signal,
        onWaiting() {
          if (!isWaiting) void say(chat, address, BUSY);
          isWaiting = true;
        },
        onBegin({ turnId }) {
          save(work, { turn: { conversationId, turnId } });
          const ask = (question: string) => say(chat, address, question);
          chat.requests = turn.use(followRequests(sessions, conversationId, ask, { isGroup, hasMarkup }));
          turn.defer(
            sessions.onFrame(({ conversation_id, type, data }) => {
              if (conversation_id !== conversationId || type !== 'tips' || data.code !== RETRYING || isSilent) return;
              isSilent = Number(data.params?.attempts) > ATTEMPTS_UNTOLD;
              if (isSilent) void say(chat, address, PROVIDER_SILENT);
            }),
          );
          // The user was revoked, or said "stop", in the very moment in which the turn began.
          if (signal.aborted) sessions.cancel(conversationId, turnId);
        },
        onCorrected(turnId) {
          const saidBefore = work.turn && wordAnswer(work.turn, '');
          save(work, { turn: { conversationId, turnId, saidBefore } });
        },
      },
    );
    const remark = outcome.state === 'error' ? outcome.error.message : outcome.state === 'stopped' ? STOPPED : '';
    return (
      wordAnswer({ conversationId, turnId, saidBefore: work.turn?.saidBefore }, remark) ||
      'The assistant finished without a word.'
    );
  }

  function wordAnswer({ conversationId, turnId, saidBefore }: NonNullable<Work['turn']>, remark: string): string {
    const said = readReply(messages, conversationId, turnId);
    return [saidBefore, said, remark].filter(Boolean).join('\n\n');
  }

  /** Stops serving these users at once: their turns end, and what waits is dropped. */
  function end(isMeant: (user: UserRow) => boolean): void {
    for (const [key, { user, ending, open }] of chats) {
      if (!isMeant(user)) continue;
      chats.delete(key);
      ending.abort();
      for (const { turn } of open.keys()) if (turn) sessions.cancel(turn.conversationId, turn.turnId);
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
