import { mock, type TestContext } from 'node:test';

export interface SentRequest {
  method: string;
  /** With its query, without the origin. */
  path: string;
  headers: Record<string, string>;
  body: unknown;
}

/** Gives this process the globals of a page for one test. Without `hostAPI` among them it is a browser's page. */
export function pretendPage(context: TestContext, globals: Record<string, unknown> = {}): void {
  const location = { protocol: 'https:', host: 'desk.example:8443', pathname: '/', hash: '' };
  for (const [name, value] of Object.entries({ window: globalThis, document: {}, location, ...globals })) {
    const before = Object.getOwnPropertyDescriptor(globalThis, name);
    Object.defineProperty(globalThis, name, { value, configurable: true, writable: true });
    context.after(() => {
      if (before) Object.defineProperty(globalThis, name, before);
      else Reflect.deleteProperty(globalThis, name);
    });
  }
}

/** Answers this test's `fetch` calls, and gives the list of those made. */
export function answerRequests(context: TestContext, answer: (request: SentRequest) => Response): SentRequest[] {
  const requests: SentRequest[] = [];
  context.mock.method(globalThis, 'fetch', async (url: string, init: RequestInit = {}) => {
    const request = {
      method: init.method ?? 'GET',
      path: url.replace(/^http:\/\/[^/]+/, ''),
      headers: Object.fromEntries(new Headers(init.headers)),
      body: typeof init.body === 'string' ? JSON.parse(init.body) : undefined,
    };
    requests.push(request);
    return answer(request);
  });
  return requests;
}

export function silenceConsole(): void {
  for (const level of ['debug', 'warn', 'error'] as const) mock.method(console, level, () => {});
}

/** A page on a mock clock, whose sockets the test opens, feeds and drops. */
export function pretendPageWithSockets(context: TestContext, globals: Record<string, unknown> = {}) {
  const sockets: ScriptedSocket[] = [];

  class ScriptedSocket extends EventTarget {
    static readonly CONNECTING = 0;
    static readonly OPEN = 1;
    readonly url: string;
    readonly sent: unknown[] = [];
    readyState = 0;

    constructor(url: string) {
      super();
      this.url = url;
      sockets.push(this);
    }
    send(text: string): void {
      this.sent.push(JSON.parse(text));
    }
    close(code = 1006): void {
      this.readyState = 3;
      this.dispatchEvent(Object.assign(new Event('close'), { code }));
    }
    accept(): void {
      this.readyState = 1;
      this.dispatchEvent(new Event('open'));
    }
    receive(frame: unknown): void {
      this.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(frame) }));
    }
  }

  function latest(): ScriptedSocket {
    const socket = sockets.at(-1);
    if (!socket) throw new Error('No socket was opened');
    return socket;
  }

  /** Drops the latest socket, and runs the mock clock until the next one is made. */
  function measureReconnectMs(code?: number): number {
    const dropped = latest();
    dropped.close(code);
    let waitedMs = 0;
    for (; latest() === dropped && waitedMs < 100_000; waitedMs += 100) context.mock.timers.tick(100);
    return waitedMs;
  }

  pretendPage(context, { WebSocket: ScriptedSocket, ...globals });
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  return { sockets, latest, measureReconnectMs };
}
