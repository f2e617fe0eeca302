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
  /** Left out, it is a direct message. */
  group?: 'mentioning' | 'silent';
}

// biome-ignore lint/suspicious/noExplicitAny: each platform reads the fields of its own protocol.
type Json = any;

export interface Stage {
  url: string;
  socketUrl: string;
  /** What the bot has written. */
  sent: string[];
  /** Counts a question about the credentials, and tells whether they are right. */
  check(secret: unknown): boolean;
  /** For platforms that are polled: the messages from this place on, after a short wait when there are none. */
  poll(from: number): Promise<{ place: number; message: ChatMessage }[]>;
}

/** One platform's wire protocol. */
export interface Protocol {
  toCredentials(secret: string): Record<string, string>;
  /** Left out for a platform that has no test. */
  toTestBody?(secret: string): object;
  /** Its words for wrong credentials. */
  refusal: RegExp;
  /** The status and the body of the answer. */
  answer(
    request: { path: string; body: Json; bearer?: string },
    stage: Stage,
  ): [number, object] | Promise<[number, object]>;
  /** What it answers to too many calls, where that is not the status 429. */
  limit?: [number, object];
  onSocket?(socket: WebSocket, stage: Stage): void;
  toFrame?(message: ChatMessage, stage: Stage): string | Buffer;
}

export type StandIn = Awaited<ReturnType<typeof startStandIn>>;

/** A chat platform on loopback, for the platform's real client. */
export async function startStandIn(platform: string, protocol: Protocol) {
  const messages: ChatMessage[] = [];
  const state = { checks: 0, isDown: false, limitedCalls: 0, holdsHandshakes: false };
  const heldHandshakes: (() => void)[] = [];
  let lastId = 0;

  const { server, port, stop } = await startServer(async (request, response) => {
    const text = await readText(request);
    const body = text.startsWith('{') ? JSON.parse(text) : Object.fromEntries(new URLSearchParams(text));
    const path = request.url ?? '';
    const isLimited = state.limitedCalls > 0 && /message|webhook/i.test(path);
    if (isLimited) state.limitedCalls -= 1;
    const bearer = request.headers.authorization?.split(' ')[1];
    const [status, answer] = isLimited
      ? (protocol.limit ?? [429, { ok: false, error_code: 429, retry_after: 1, parameters: { retry_after: 1 } }])
      : await protocol.answer({ path, body, bearer }, stage);
    if (state.isDown) return void response.destroy();
    response.writeHead(status, { 'content-type': 'application/json', 'retry-after': '1' }).end(JSON.stringify(answer));
  });
  function verifyClient(_: unknown, decide: (isAccepted: boolean) => void): void {
    if (state.holdsHandshakes) heldHandshakes.push(() => decide(false));
    else decide(true);
  }
  const sockets = new WebSocketServer({ server, verifyClient }).on('connection', (socket) => {
    socket.on('error', () => {});
    protocol.onSocket?.(socket, stage);
  });

  const stage: Stage = {
    url: `http://127.0.0.1:${port}`,
    socketUrl: `ws://127.0.0.1:${port}/`,
    sent: [],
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
    sent: stage.sent,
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
      waitFor(`an answer like ${pattern}`, () => stage.sent.find((text) => pattern.test(text))),
    [Symbol.dispose](): void {
      setDown(true);
      stop();
    },
  };
}
