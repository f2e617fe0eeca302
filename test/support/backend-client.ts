import { once } from 'node:events';
import { WebSocket } from 'ws';
import { CALLER_HEADER, type DesktopCaller, HOST_SECRET_HEADER } from '../../src/common/backend-protocol.ts';
import { waitFor } from './wait-for.ts';

export type BackendClient = ReturnType<typeof createBackendClient>;
export type TestSocket = Awaited<ReturnType<BackendClient['openSocket']>>;

/** A refused call; match it with `assert.rejects(call, { status: 404, code: 'NOT_FOUND' })`. */
export class RefusedError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: unknown;

  constructor(status: number, body: { code: string; error: string; details?: unknown }) {
    super(body.error);
    this.status = status;
    this.code = body.code;
    this.details = body.details;
  }
}

/** Speaks to a real backend over plain HTTP and a socket, as the desktop user. */
export function createBackendClient(port: number, secret: string, caller: DesktopCaller = 'window') {
  return createClient(`http://127.0.0.1:${port}`, { [HOST_SECRET_HEADER]: secret, [CALLER_HEADER]: caller });
}

/** The same for whoever these headers name. */
export function createClient(url: string, headers: Record<string, string>) {
  /** For uploads, headers and answers that are not JSON. */
  function request(path: string, init: Omit<RequestInit, 'headers'> & { headers?: Record<string, string> } = {}) {
    return fetch(url + path, { ...init, headers: { ...headers, ...init.headers } });
  }

  /** The `data` of the answer; throws `RefusedError` for an error status. */
  async function call<Answer = unknown>(method: string, path: string, body?: unknown): Promise<Answer> {
    const response = await request(path, {
      method,
      ...(body !== undefined && { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }),
    });
    const answer = JSON.parse(await response.text());
    if (!response.ok) throw new RefusedError(response.status, answer);
    return answer.data;
  }

  async function openSocket() {
    const socket = new WebSocket(`${url}/ws`, { headers });
    // biome-ignore lint/suspicious/noExplicitAny: each test names the type of the event that it reads.
    const frames: { name: string; data: any; receivedAtMs: number }[] = [];
    socket.on('message', (text) => frames.push({ ...JSON.parse(String(text)), receivedAtMs: performance.now() }));
    await once(socket, 'open');
    // Tests kill the backend on purpose.
    socket.on('error', () => {});

    /** The payloads of this event so far. */
    function received<Data = unknown>(name: string): Data[] {
      return frames.filter((frame) => frame.name === name).map((frame) => frame.data);
    }
    /** The first such payload, whether it has come already or is still to come. */
    function waitForEvent<Data = unknown>(name: string, isWanted: (data: Data) => boolean = () => true) {
      return waitFor(`the event "${name}"`, () => received<Data>(name).find(isWanted));
    }
    const close = () => socket.terminate();
    return { socket, frames, received, waitForEvent, close, [Symbol.dispose]: close };
  }

  return { url, headers, request, call, openSocket };
}
