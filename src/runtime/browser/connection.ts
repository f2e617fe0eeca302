import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { Emitter } from '../emitter.ts';

type Commands = ProtocolMapping.Commands;
export type Answer<Method extends keyof Commands> = Commands[Method]['returnType'];

type SessionEvents = ProtocolMapping.Events & { event: [method: string, params: unknown]; detached: [] };

/** The browser refused a command, or the page or browser that should answer it is gone. */
export class ProtocolError extends Error {}

/** The DevTools protocol with the browser itself or with one of its targets. */
export class Session extends Emitter<SessionEvents> {
  readonly #write: (message: object) => void;
  readonly #pending = new Map<number, { method: string; resolve(result: unknown): void; reject(error: Error): void }>();
  #isDetached = false;
  static #lastId = 0;

  constructor(write: (message: object) => void) {
    super();
    this.#write = write;
  }

  send<Method extends keyof Commands>(method: Method, ...[params]: Commands[Method]['paramsType']) {
    return this.forward<Answer<Method>>(method, params);
  }

  /** For a command that somebody else has written. */
  forward<Result = unknown>(method: string, params: unknown) {
    return new Promise<Result>((resolve, reject) => {
      if (this.#isDetached) return reject(new ProtocolError(`${method}: the target is closed`));
      const id = ++Session.#lastId;
      this.#pending.set(id, { method, resolve, reject });
      this.#write({ id, method, params });
    });
  }

  /** The value of a script. When it is a promise, that is waited for. */
  async evaluate(expression: string, { userGesture = false } = {}): Promise<unknown> {
    const options = { expression, userGesture, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', options);
    if (exceptionDetails) throw new ProtocolError(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  settle(id: number, result: unknown, error?: { message: string }): void {
    const call = this.#pending.get(id);
    this.#pending.delete(id);
    if (error) call?.reject(new ProtocolError(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  markDetached(): void {
    this.#isDetached = true;
    for (const id of this.#pending.keys()) this.settle(id, undefined, { message: 'the target is closed' });
    this.emit('detached');
  }
}

export interface Connection {
  browser: Session;
  attach(targetId: string): Promise<Session>;
  /** The session that `parent` has announced with "Target.attachedToTarget". It ends with its parent. */
  adopt(parent: Session, sessionId: string): Session;
}

/**
 * JSON texts that end in a zero byte, over the browser's debugging pipe. An automation library would do the same, but
 * loading one was measured at 0.2 s and 37 MB for each start.
 */
export function connectPipe(output: Writable, input: Readable): Connection {
  const sessions = new Map<string | undefined, Session>();

  function addSession(sessionId: string | undefined): Session {
    const session = new Session((message) => output.write(`${JSON.stringify({ ...message, sessionId })}\0`));
    sessions.set(sessionId, session);
    session.on('Target.detachedFromTarget', (child) => endSession(child.sessionId));
    return session;
  }

  function dispatch(text: string): void {
    const { sessionId, id, result, error, method, params } = JSON.parse(text);
    const session = sessions.get(sessionId);
    if (id === undefined) {
      session?.emit(method, params);
      session?.emit('event', method, params);
    } else session?.settle(id, result, error);
  }

  function endSession(sessionId: string): void {
    const session = sessions.get(sessionId);
    sessions.delete(sessionId);
    session?.markDetached();
  }

  const browser = addSession(undefined);

  let unfinished = '';
  input.setEncoding('utf8').on('data', (piece: string) => {
    const texts = piece.split('\0');
    texts[0] = unfinished + texts[0];
    unfinished = texts.pop() ?? '';
    // Each in a turn of its own: whoever awaits an answer then runs before the event that followed it, and a listener
    // that throws costs no other message.
    for (const text of texts) setImmediate(dispatch, text);
  });
  input.once('close', () => {
    setImmediate(() => {
      for (const session of [...sessions.values()].reverse()) session.markDetached();
    });
  });
  // A broken pipe also closes, which fails every open call.
  for (const stream of [input, output]) stream.on('error', () => {});

  return {
    browser,
    async attach(targetId) {
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
      return addSession(sessionId);
    },
    adopt(parent, sessionId) {
      const session = addSession(sessionId);
      const stopListening = parent.on('detached', () => endSession(sessionId));
      session.on('detached', stopListening);
      return session;
    },
  };
}

/** For a command whose page may close or move on at any moment, after which nobody needs its effect. */
export function ignoreIfGone(error: unknown): undefined {
  if (!(error instanceof ProtocolError)) throw error;
}
