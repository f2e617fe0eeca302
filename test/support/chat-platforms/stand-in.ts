import { text as readText } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { startServer } from '../site.ts';
import { waitFor } from '../wait-for.ts';

export const SECRET = 'xoxb-the-right-secret-0123456789';
export const WRONG_SECRET = 'xoxb-a-wrong-secret-9876543210';

export interface ChatMessage {
  id: number;
  user: number;
  text: string;
  /** Not on DingTalk, whose messages are either. */
  hasPicture?: boolean;
  /** Left out, it is a direct message. The role is the one that Discord gives each bot. */
  group?: 'mentioning' | 'mentioning the role' | 'silent';
  /** The thread of a message on Slack, or in a forum on Telegram. */
  thread?: number;
  /** Not on Slack and DingTalk, whose events don't tell. */
  repliesTo?: ChatMessage | Post;
  /** Further fields, as the platform itself names them. */
  fields?: object;
}

/** What the bot has written. */
export interface Post {
  id: number;
  text: string;
  /** Whom it plainly speaks to, in a group. */
  person?: number;
  thread?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: each platform reads the fields of its own protocol.
type Json = any;

export interface Stage {
  url: string;
  socketUrl: string;
  /** Takes a text of the bot and gives its id, or throws what the real service refuses. */
  post(text: string, details: { person?: number; thread?: number; showsPreviews: boolean; key?: string }): number;
  /** Who has written this message, of those that the bot may reply to. */
  findWriter(messageId: unknown): number;
  /** Discord sends only what was asked for. */
  intents: number;
  /** Counts a question about the credentials, and tells whether they are right. */
  check(secret: unknown): boolean;
  /** For platforms that are polled: the messages from this place on, after a short wait when there are none. */
  poll(from: number): Promise<{ place: number; message: ChatMessage }[]>;
}

/** The status, the body and further headers. */
type Answer = [number, object, Record<string, string>?];

class Refused extends Error {}

/** One platform's wire protocol. */
export interface Protocol {
  toCredentials(secret: string): Record<string, string>;
  /** Left out for a platform that has no test. */
  toTestBody?(secret: string): object;
  /** The platform's words for wrong credentials. */
  refusal: RegExp;
  maxTextLength: number;
  /** The platform's events name the message that somebody replies to. */
  tellsReplies?: boolean;
  answer(request: { path: string; body: Json; bearer?: string }, stage: Stage): Answer | Promise<Answer>;
  /** The answer to a message that the service does not take. */
  refuse(reason: string): Answer;
  /** What it answers to too many calls, where that is not the status 429. */
  limit?: Answer;
  onSocket?(socket: WebSocket, stage: Stage): void;
  /** Nothing for a message that the service keeps from this bot. */
  toFrame?(message: ChatMessage, stage: Stage): string | Buffer | undefined;
}

export type StandIn = Awaited<ReturnType<typeof startStandIn>>;

/** A chat platform on loopback, for the platform's real client. It refuses what the real one refuses. */
export async function startStandIn(platform: string, protocol: Protocol) {
  const messages: ChatMessage[] = [];
  const sent: string[] = [];
  const posts: Post[] = [];
  /** The links that the platform itself has opened, to show a preview. */
  const openedLinks: string[] = [];
  const state = {
    checks: 0,
    isDown: false,
    isFiltered: false,
    limitedCalls: 0,
    lostReceipts: 0,
    holdsHandshakes: false,
  };
  const idsByKey = new Map<string, number>();
  const heldHandshakes: (() => void)[] = [];
  let lastId = 0;
  let filteredCalls = 0;

  const { server, port, stop } = await startServer(async (request, response) => {
    const text = await readText(request);
    const body = text.startsWith('{') ? JSON.parse(text) : Object.fromEntries(new URLSearchParams(text));
    const path = request.url ?? '';
    if (state.isFiltered) {
      // Some networks show their page as if it were the answer.
      filteredCalls += 1;
      response.writeHead(filteredCalls % 2 === 1 ? 403 : 200, { 'content-type': 'text/html' });
      return void response.end('<h1>Please sign in to this network</h1>');
    }
    const isMessage = /message|webhook/i.test(path);
    const isLimited = state.limitedCalls > 0 && isMessage;
    if (isLimited) state.limitedCalls -= 1;
    const bearer = request.headers.authorization?.split(' ')[1];
    const [status, answer, headers] = isLimited
      ? (protocol.limit ?? [429, { ok: false, error_code: 429, retry_after: 1, parameters: { retry_after: 1 } }])
      : await answerStrictly({ path, body, bearer });
    const isLost = state.lostReceipts > 0 && isMessage;
    if (isLost) state.lostReceipts -= 1;
    if (state.isDown || isLost) return void response.destroy();
    response
      .writeHead(status, { 'content-type': 'application/json', 'retry-after': '1', ...headers })
      .end(JSON.stringify(answer));
  });
  async function answerStrictly(request: Parameters<Protocol['answer']>[0]): Promise<Answer> {
    try {
      return await protocol.answer(request, stage);
    } catch (error) {
      if (error instanceof Refused) return protocol.refuse(error.message);
      throw error;
    }
  }
  function verifyClient(_: unknown, decide: (isAccepted: boolean) => void): void {
    if (state.isFiltered) decide(false);
    else if (state.holdsHandshakes) heldHandshakes.push(() => decide(false));
    else decide(true);
  }
  const sockets = new WebSocketServer({ server, verifyClient }).on('connection', (socket) => {
    socket.on('error', () => {});
    protocol.onSocket?.(socket, stage);
  });

  const stage: Stage = {
    url: `http://127.0.0.1:${port}`,
    socketUrl: `ws://127.0.0.1:${port}/`,
    intents: 0,
    post(text, { showsPreviews, key, ...details }) {
      const formerId = key && idsByKey.get(key);
      if (formerId) return formerId;
      if (text.trim() === '') throw new Refused('message text is empty');
      if (text.length > protocol.maxTextLength) throw new Refused('message is too long');
      if (showsPreviews) openedLinks.push(...(text.match(/https?:\S+/g) ?? []));
      lastId += 1;
      if (key) idsByKey.set(key, lastId);
      sent.push(text);
      posts.push({ id: lastId, text, ...details });
      return lastId;
    },
    findWriter(messageId) {
      const message = messages.find(({ id }) => id === Number(messageId));
      if (!message) throw new Refused('message to be replied not found');
      return message.user;
    },
    check(secret) {
      state.checks += 1;
      return secret === SECRET;
    },
    async poll(from) {
      if (messages.length <= from) await delay(40);
      return messages.map((message, place) => ({ place, message })).slice(from);
    },
  };

  /** Giving a message that was written before delivers it again. */
  function write(fields: Partial<ChatMessage> & { text: string }): ChatMessage {
    lastId += 1;
    const message = { id: lastId, user: 42, ...fields };
    messages.push(message);
    const frame = protocol.toFrame?.(message, stage);
    if (frame) for (const socket of sockets.clients) socket.send(frame);
    return message;
  }

  function setDown(isDown: boolean): void {
    state.isDown = isDown;
    if (isDown) for (const socket of sockets.clients) socket.terminate();
  }

  return {
    env: { [`KESTCORE_${platform.toUpperCase()}_API_URL`]: stage.url },
    sent,
    posts,
    openedLinks,
    state,
    write,
    setDown,
    /** Each refuses one socket that has been kept waiting. */
    heldHandshakes,
    sendRubbish(): void {
      for (const socket of sockets.clients)
        for (const frame of ['{}', 'null', 'not JSON', Buffer.from([255])]) socket.send(frame);
    },
    waitForText: (pattern: RegExp) =>
      waitFor(`an answer like ${pattern}`, () => sent.find((text) => pattern.test(text))),
    [Symbol.dispose](): void {
      setDown(true);
      stop();
    },
  };
}
