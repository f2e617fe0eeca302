import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { ModelProviderDraft } from '../../src/common/records/provider.ts';
import { startServer } from './site.ts';

export const STUB_MODEL = 'stub-chat';
/** A name for which the engine offers a thought level. */
export const STUB_REASONING_MODEL = 'gpt-5.2';
export const STUB_KEY = 'sk-stub-0123456789abcdef';

/** One answer of the model. A list of texts is streamed piece by piece. */
export interface StubReply {
  reasoning?: string | string[];
  text?: string | string[];
  /**
   * The engine's tools: ReadFile {path}, WriteFile {path, content}, Edit {path, old_string, new_string},
   * ListDirectory {path}, Search {pattern}, Shell {command}, UpdatePlan {entries}. A text `input` is sent as it is.
   */
  toolCalls?: { name: string; input: unknown }[];
  usage?: { input: number; output: number };
  /** With null the stream ends without one. */
  finishReason?: string | null;
  pieceDelayMs?: number;
  /** After the text the stream stays open until this settles or the caller leaves. */
  holdUntil?: Promise<unknown>;
  /** After the text the connection is cut. */
  breaksOff?: boolean;
  error?: { status: number; message: string };
}

export interface StubRequest {
  path: string;
  key: string | undefined;
  body: {
    model?: string;
    reasoning_effort?: string;
    messages?: { role: string; content: unknown }[];
    tools?: { function: { name: string } }[];
  };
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

/** A model provider on loopback that speaks OpenAI's chat protocol and writes down what it is asked. */
export async function startProviderStub(options: ProviderStubOptions = {}) {
  const { models = [STUB_MODEL, STUB_REASONING_MODEL], keys = [STUB_KEY] } = options;
  const requests: StubRequest[] = [];
  const queued: StubReply[] = [];

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request: StubRequest = {
      path: incoming.url ?? '',
      key: incoming.headers.authorization?.replace('Bearer ', ''),
      body: JSON.parse((await readText(incoming)) || '{}'),
      isAborted: false,
    };
    requests.push(request);
    response.once('close', () => {
      request.isAborted = !response.writableFinished;
    });

    if (!['/v1/models', '/v1/chat/completions'].includes(request.path)) return sendError(response, 404, 'No such path');
    if (keys.length > 0 && !keys.includes(request.key ?? '')) {
      return sendError(response, 401, `Incorrect API key provided: ${request.key}`);
    }
    if (request.path === '/v1/models') return sendJson(response, 200, { data: models.map((id) => ({ id })) });
    if (!models.includes(request.body.model ?? '')) {
      return sendError(response, 404, `The model ${request.body.model} does not exist`);
    }
    const reply = queued.shift() ?? options.respond?.(request) ?? { text: ['Hello ', 'from ', 'the stub.'] };
    if (reply.error) return sendError(response, reply.error.status, reply.error.message);
    await streamReply(response, reply);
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

async function streamReply(response: ServerResponse, reply: StubReply): Promise<void> {
  const send = (fields: object) =>
    new Promise((resolve) => response.write(`data: ${JSON.stringify({ id: 'stub', ...fields })}\n\n`, resolve));
  const sendDelta = (delta: object, finish_reason?: string) => send({ choices: [{ index: 0, delta, finish_reason }] });
  response.writeHead(200, { 'content-type': 'text/event-stream' });

  const pieces = [
    ...[reply.reasoning ?? []].flat().map((reasoning_content) => ({ reasoning_content })),
    ...[reply.text ?? []].flat().map((content) => ({ content })),
  ];
  for (const piece of pieces) {
    if (response.destroyed) return;
    await sendDelta(piece);
    if (reply.pieceDelayMs) await delay(reply.pieceDelayMs);
  }
  await reply.holdUntil;
  if (reply.breaksOff) response.destroy();
  if (response.destroyed) return;

  // Like many real providers it numbers its calls anew in every answer.
  for (const [index, { name, input }] of (reply.toolCalls ?? []).entries()) {
    const call = { name, arguments: typeof input === 'string' ? input : JSON.stringify(input) };
    await sendDelta({ tool_calls: [{ index, id: `call_${index}`, type: 'function', function: call }] });
  }
  const { finishReason = reply.toolCalls ? 'tool_calls' : 'stop' } = reply;
  if (finishReason) await sendDelta({}, finishReason);
  const { input, output } = reply.usage ?? { input: 10, output: 5 };
  await send({ choices: [], usage: { prompt_tokens: input, completion_tokens: output, total_tokens: input + output } });
  response.end('data: [DONE]\n\n');
}

function sendError(response: ServerResponse, status: number, message: string): void {
  sendJson(response, status, { error: { message } });
}

function sendJson(response: ServerResponse, status: number, body: unknown): void {
  // Lets clients that try again do so at once.
  response.writeHead(status, { 'content-type': 'application/json', 'retry-after-ms': '1' });
  response.end(JSON.stringify(body));
}
