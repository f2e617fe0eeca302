import type { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { MessagePage } from '../../../../common/records/message.ts';

interface Answers {
  conversation: Promise<Conversation | null>;
  /** The newest messages. */
  page: Promise<MessagePage>;
}

/** No event tells of all that a record holds, such as what an agent can do once it runs. */
const LIFETIME_MS = 3_000;

interface EarlyChat {
  visit: string;
  askedAtMs: number;
  conversationId: string;
  answers: Partial<Answers>;
  /** Something has happened in the conversation that only an open chat takes up. */
  isOutdated: boolean;
  stopWatching(): void;
}

type ChatEvents = 'userCreated' | 'statusChanged' | 'responseStream' | 'turnCompleted' | 'listChanged';

interface Events {
  conversation: Pick<typeof ipcBridge.conversation, ChatEvents>;
  realtime: typeof ipcBridge.realtime;
}

/** Holds what a chat shows first, from before its views are there, and knows whether it is still true. */
export function createEarlyChats(askFor: (conversationId: string) => Answers, events: Events) {
  let early: EarlyChat | undefined;

  /** Asks once for each visit, however often the page is drawn before it is there. */
  function open(conversationId: string, visit: string): void {
    // An address that was set by hand has the same key each time.
    if (early?.visit === visit && early.conversationId === conversationId) return;
    early?.stopWatching();
    const answers = askFor(conversationId);
    const stopWatching = watch(conversationId, outdate);
    const chat = { visit, askedAtMs: performance.now(), conversationId, answers, isOutdated: false, stopWatching };
    function outdate(): void {
      chat.isOutdated = true;
    }
    // The chat asks again for what has failed, and tells of it.
    for (const answer of Object.values(answers)) answer.catch(outdate);
    early = chat;
  }

  function watch(id: string, onChange: () => void): () => void {
    const { userCreated, statusChanged, responseStream, turnCompleted, listChanged } = events.conversation;
    const removers = [
      userCreated.on(({ conversation_id }) => conversation_id === id && onChange()),
      statusChanged.on(({ conversation_id }) => conversation_id === id && onChange()),
      responseStream.on(({ conversation_id }) => conversation_id === id && onChange()),
      listChanged.on(({ conversation_id }) => conversation_id === id && onChange()),
      turnCompleted.on(({ session_id }) => session_id === id && onChange()),
      events.realtime.reconnected.on(onChange),
    ];
    return () => {
      for (const remove of removers) remove();
    };
  }

  /** Gives an answer once, and nothing when it may be outdated. */
  function take<Name extends keyof Answers>(conversationId: string, name: Name): Answers[Name] | undefined {
    if (early?.conversationId !== conversationId || early.isOutdated) return undefined;
    if (performance.now() - early.askedAtMs > LIFETIME_MS) return undefined;
    const answer: Partial<Answers>[Name] = early.answers[name];
    delete early.answers[name];
    return answer;
  }

  /** Once the chat hears everything itself: whether it has taken messages and missed something since. */
  function hasMissedEvents(conversationId: string): boolean {
    return early?.conversationId === conversationId && early.isOutdated && !early.answers.page;
  }

  return { open, take, hasMissedEvents };
}
