/*
 * A loopback server answers each request for a response with the next queued reply, or with a
 * greeting when none waits, as a stream of events. It records every such body, whether or not it
 * offers tools, so any request uses up a reply. Replies must therefore be queued in the order in
 * which the agent will ask.
 */
import { text as readText } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { startServer } from '../support/site.ts';

/** Pieces of text, or one call of a tool. */
type Reply = string[] | { name: string; input: object };

/** A provider on loopback that speaks OpenAI's Responses API, and keeps the bodies that it is sent. */
export async function startResponsesStub() {
  const requests: string[] = [];
  const queued: Reply[] = [];

  const { port, stop } = await startServer(async (request, response) => {
    if (!request.url?.endsWith('/responses')) return response.writeHead(404).end();
    // The body is recorded before the events are built, so the ids count from 1.
    requests.push(await readText(request));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (const event of toEvents(`${requests.length}`, queued.shift() ?? ['Hello ', 'from ', 'the stub.'])) {
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
      // The pause lets the pieces arrive one by one instead of in a single read.
      await delay(20);
    }
    return response.end();
  });

  return {
    baseUrl: `http://127.0.0.1:${port}/v1`,
    requests,
    reply: (...replies: Reply[]) => void queued.push(...replies),
    [Symbol.dispose]: stop,
  };
}

function toEvents(id: string, reply: Reply) {
  const usage = { input_tokens: 1200, output_tokens: 300, total_tokens: 1500 };
  return [
    { type: 'response.created', response: { id } },
    ...toOutputEvents(id, reply),
    { type: 'response.completed', response: { id, usage } },
  ];
}

function toOutputEvents(id: string, reply: Reply) {
  if (!Array.isArray(reply)) {
    const call = { call_id: `call_${id}`, name: reply.name, arguments: JSON.stringify(reply.input) };
    return [{ type: 'response.output_item.done', item: { type: 'function_call', ...call } }];
  }
  const message = { type: 'message', role: 'assistant', id: `msg_${id}` };
  // The finished item repeats the whole text, which has to equal the joined deltas.
  const content = [{ type: 'output_text', text: reply.join('') }];
  return [
    { type: 'response.output_item.added', item: { ...message, content: [] } },
    ...reply.map((delta) => ({ type: 'response.output_text.delta', delta })),
    { type: 'response.output_item.done', item: { ...message, content } },
  ];
}
