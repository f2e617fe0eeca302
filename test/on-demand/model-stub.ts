/*
 * A server on loopback plays the model and streams prepared answers as server-sent events. The
 * path of a request selects the protocol, and that protocol's builder turns a reply into its
 * events. Requests that offer tools are recorded and take the next queued reply; with nothing
 * queued, a greeting is sent. The server and the returned object share the record, the queue and
 * the refusal, so a test can steer it between requests, but must queue a reply before the request
 * that is to get it.
 */
import { text as readText } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { startServer } from '../support/site.ts';

/**
 * Only the Responses events carry `namespace`; for the other two protocols `name` must be the full
 * name that the agent knows.
 */
export type ToolCall = { name: string; input: object; namespace?: string };

/** Pieces of text, or one call of a tool. */
type Reply = string[] | ToolCall;

interface Refusal {
  status: number;
  headers?: Record<string, string>;
  body: object;
}

const PROTOCOLS = [
  { path: /\/responses$/, toEvents: toResponsesEvents },
  { path: /\/messages$/, toEvents: toMessagesEvents },
  { path: /:streamGenerateContent$/, toEvents: toGeminiEvents },
];

/** A provider on loopback that speaks the APIs of OpenAI, Anthropic and Google, and keeps the bodies that it is sent. */
export async function startModelStub() {
  const requests: string[] = [];
  const queued: Reply[] = [];
  let answerCount = 0;
  let refusal: Refusal | undefined;

  const { port, stop } = await startServer(async (request, response) => {
    // The patterns are anchored at the end, so the query is cut off first:
    // `…:streamGenerateContent?alt=sse` would match none of them.
    const protocol = PROTOCOLS.find(({ path }) => path.test(request.url?.split('?')[0] ?? ''));
    if (!protocol || request.method !== 'POST') return response.writeHead(404).end();
    const body = await readText(request);
    // Agents also ask for titles and the like, and offer no tools then.
    const isOfTurn = JSON.parse(body).tools?.length > 0;
    if (isOfTurn) requests.push(body);
    // Requests without tools are counted too, so that no two answers share an id.
    answerCount += 1;
    // A refused request has been recorded by now, but has taken nothing from the queue, so the
    // waiting reply is still there for a later attempt.
    if (refusal) return response.writeHead(refusal.status, refusal.headers).end(JSON.stringify(refusal.body));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    // A request for a title gets the greeting and leaves the queue alone, or it would use up the
    // reply meant for the turn.
    const reply = (isOfTurn && queued.shift()) || ['Hello ', 'from ', 'the stub.'];
    for (const event of protocol.toEvents(`${answerCount}`, reply)) {
      // Gemini's events have no `type` and go out as data alone.
      response.write(`${'type' in event ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`);
      await delay(20);
    }
    return response.end();
  });

  return {
    origin: `http://127.0.0.1:${port}`,
    requests,
    // Each argument is one reply: `reply(call, ['a', 'b'])` queues a call for the first request
    // and a text in two pieces for the second.
    reply: (...replies: Reply[]) => void queued.push(...replies),
    /** Of every request from now on. */
    refuse(next: Refusal | undefined): void {
      refusal = next;
    },
    [Symbol.dispose]: stop,
  };
}

function toResponsesEvents(id: string, reply: Reply) {
  const usage = { input_tokens: 1200, output_tokens: 300, total_tokens: 1500 };
  return [
    { type: 'response.created', response: { id } },
    ...toOutputEvents(id, reply),
    { type: 'response.completed', response: { id, usage } },
  ];
}

function toOutputEvents(id: string, reply: Reply) {
  if (!Array.isArray(reply)) {
    const call = {
      call_id: `call_${id}`,
      name: reply.name,
      namespace: reply.namespace,
      arguments: JSON.stringify(reply.input),
    };
    // A call is sent whole, as one finished item, without deltas.
    return [{ type: 'response.output_item.done', item: { type: 'function_call', ...call } }];
  }
  const message = { type: 'message', role: 'assistant', id: `msg_${id}` };
  const content = [{ type: 'output_text', text: reply.join('') }];
  return [
    { type: 'response.output_item.added', item: { ...message, content: [] } },
    ...reply.map((delta) => ({ type: 'response.output_text.delta', delta })),
    { type: 'response.output_item.done', item: { ...message, content } },
  ];
}

/**
 * The block of a tool call opens with an empty input, and its arguments follow as one piece of
 * JSON text. The stop reason `tool_use` tells the agent to run the tool and come back with the
 * result.
 */
function toMessagesEvents(id: string, reply: Reply) {
  const isText = Array.isArray(reply);
  const usage = { input_tokens: 1200, output_tokens: 300 };
  const content_block = isText
    ? { type: 'text', text: '' }
    : { type: 'tool_use', id: `toolu_${id}`, name: reply.name, input: {} };
  const deltas = isText
    ? reply.map((text) => ({ type: 'text_delta', text }))
    : [{ type: 'input_json_delta', partial_json: JSON.stringify(reply.input) }];
  return [
    {
      type: 'message_start',
      message: { id: `msg_${id}`, type: 'message', role: 'assistant', model: 'stub', content: [], usage },
    },
    { type: 'content_block_start', index: 0, content_block },
    ...deltas.map((delta) => ({ type: 'content_block_delta', index: 0, delta })),
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason: isText ? 'end_turn' : 'tool_use' }, usage },
    { type: 'message_stop' },
  ];
}

function toGeminiEvents(_id: string, reply: Reply) {
  const parts = Array.isArray(reply)
    ? reply.map((text) => ({ text }))
    : [{ functionCall: { name: reply.name, args: reply.input } }];
  // Three pieces give three chunks, and only the third says `STOP`; in the others the undefined
  // reason is dropped by `JSON.stringify`.
  return parts.map((part, index) => ({
    candidates: [
      { content: { role: 'model', parts: [part] }, finishReason: index === parts.length - 1 ? 'STOP' : undefined },
    ],
    usageMetadata: { promptTokenCount: 1200, candidatesTokenCount: 300, totalTokenCount: 1500 },
  }));
}
