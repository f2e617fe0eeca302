import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { ModelProviderDraft } from '../../src/common/records/provider.ts';
import { anthropic } from './provider-apis/anthropic.ts';
import type { ProviderApi, StubReply } from './provider-apis/api.ts';
import { chat } from './provider-apis/chat.ts';
import { gemini } from './provider-apis/gemini.ts';
import { responses } from './provider-apis/responses.ts';
import { startServer } from './site.ts';

export type { StubReply };

const APIS = [chat, responses, anthropic, gemini];

export const STUB_MODEL = 'stub-chat';
/** A name for which the engine offers a thought level. */
export const STUB_REASONING_MODEL = 'gpt-5.2';
export const STUB_KEY = 'sk-stub-0123456789abcdef';

export interface StubRequest {
  path: string;
  key: string | undefined;
  body: {
    model?: string;
    reasoning_effort?: string;
    messages?: { role: string; content: unknown }[];
    tools?: { function: { name: string } }[];
  };
  /** Why the stand-in refused it, as the real service would. */
  fault?: string;
  /** The caller left before the answer was complete. */
  isAborted: boolean;
}

export interface ProviderStubOptions {
  models?: string[];
  /** The keys that it takes; an empty list lets everyone in. */
  keys?: string[];
  /** Answers when no reply is queued. By default it says "Hello from the stub." */
  respond?(request: StubRequest): StubReply;
}

export type ProviderStub = Awaited<ReturnType<typeof startProviderStub>>;

/**
 * A model provider on loopback that speaks the four protocols of the real ones, refuses what they refuse, and writes
 * down what it is asked.
 */
export async function startProviderStub(options: ProviderStubOptions = {}) {
  const { models = [STUB_MODEL, STUB_REASONING_MODEL], keys = [STUB_KEY] } = options;
  const requests: StubRequest[] = [];
  const queued: StubReply[] = [];

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headers, url: path = '' } = incoming;
    const request: StubRequest = {
      path,
      key: [headers.authorization?.replace('Bearer ', ''), headers['x-api-key'], headers['x-goog-api-key']]
        .flat()
        .find(Boolean),
      body: JSON.parse((await readText(incoming)) || '{}'),
      isAborted: false,
    };
    requests.push(request);
    response.once('close', () => {
      request.isAborted = !response.writableFinished;
    });

    const api = APIS.find((each) => each.path.test(path));
    if (!api && path !== '/v1/models') return sendError(response, { status: 404, message: 'No such path' });
    if (keys.length > 0 && !keys.includes(request.key ?? '')) {
      return sendError(response, { status: 401, message: `Incorrect API key provided: ${request.key}` });
    }
    if (!api) return sendJson(response, 200, { data: models.map((id) => ({ id })) });
    const model = request.body.model ?? /models\/([^/:]+):/.exec(path)?.[1] ?? '';
    if (!models.includes(model)) {
      return sendError(response, { status: 404, message: `The model ${model} does not exist` });
    }
    const body = { ...request.body };
    [request.fault] = api.findFaults(body, model);
    if (request.fault) return sendError(response, { status: 400, message: request.fault });
    const reply = queued.shift() ?? options.respond?.(request) ?? { text: ['Hello ', 'from ', 'the stub.'] };
    if (reply.error) return sendError(response, reply.error);
    await streamReply(response, reply, api, api.answer(reply, body, requests.length));
  }

  const { port, stop } = await startServer((incoming, response) => void answer(incoming, response));
  const origin = `http://127.0.0.1:${port}`;
  const baseUrl = `${origin}/v1`;

  return {
    origin,
    baseUrl,
    /** The body for POST /api/providers. */
    provider: {
      platform: 'custom',
      name: 'Stub',
      base_url: baseUrl,
      api_key: keys[0] ?? '',
      models,
    } satisfies ModelProviderDraft,
    requests,
    /** Queues the answers to the next chat requests. After a reply with tool calls the engine asks again. */
    reply: (...replies: StubReply[]) => void queued.push(...replies),
    stop,
    [Symbol.dispose]: stop,
  };
}

async function streamReply(
  response: ServerResponse,
  reply: StubReply,
  api: ProviderApi,
  { pieces, rest }: ReturnType<ProviderApi['answer']>,
): Promise<void> {
  const send = (event: object) =>
    new Promise((resolve) => response.write(`data: ${JSON.stringify(event)}\n\n`, resolve));
  response.writeHead(200, { 'content-type': 'text/event-stream' });

  for (const piece of pieces) {
    if (response.destroyed) return;
    await send(piece);
    if (reply.pieceDelayMs) await delay(reply.pieceDelayMs);
  }
  const pings = reply.thinksUntil && setInterval(() => response.write(': still here\n\n'), 100);
  await reply.thinksUntil;
  clearInterval(pings);
  await reply.holdUntil;
  if (reply.breaksOff === true) response.destroy();
  if (response.destroyed) return;
  for (const event of reply.streamError ? [api.interrupt(reply.streamError)] : rest) await send(event);
  if (reply.breaksOff) response.destroy();
  else response.end(api === chat ? 'data: [DONE]\n\n' : '');
}

/** Google tells in the body when to try again, the others in a header. A millisecond lets clients do so at once. */
function sendError(response: ServerResponse, refusal: NonNullable<StubReply['error']>) {
  const { status, message, retryAfterMs = 1, body } = refusal;
  const isGoogle = gemini.path.test(response.req.url ?? '');
  const retryInfo = { '@type': 'type.googleapis.com/google.rpc.RetryInfo', retryDelay: `${retryAfterMs / 1_000}s` };
  if (!isGoogle) response.setHeader('retry-after-ms', String(retryAfterMs));
  const error = isGoogle
    ? { code: status, message, status: 'REFUSED', details: [retryInfo] }
    : { type: 'refused', message };
  sendJson(response, status, body ?? { type: 'error', error });
}

function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' });
  response.end(JSON.stringify(body));
}
