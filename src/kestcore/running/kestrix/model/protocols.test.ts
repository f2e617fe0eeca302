import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { join } from 'node:path';
import { text as readText } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { startTestEngine } from '../../../../../test/support/kestrix-engine.ts';
import { STUB_KEY } from '../../../../../test/support/provider-stub.ts';
import { createTemporaryFolder } from '../../../../../test/support/temporary-folder.ts';

const folder = createTemporaryFolder();
const engine = await startTestEngine(folder.path);
after(() => engine.stop().then(folder.remove));

const INPUT = { path: 'word.txt' };

function anthropicAnswer(stop_reason: string, ...blocks: [start: object, ...deltas: object[]][]) {
  return [
    { type: 'message_start', message: { id: 'm', usage: { input_tokens: 100 } } },
    ...blocks.flatMap(([content_block, ...deltas], index) => [
      { type: 'content_block_start', index, content_block },
      ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
      { type: 'content_block_stop', index },
    ]),
    { type: 'message_delta', delta: { stop_reason }, usage: { output_tokens: 20 } },
    { type: 'message_stop' },
  ];
}

function geminiAnswer(...parts: object[]) {
  const usageMetadata = { promptTokenCount: 100, candidatesTokenCount: 20, totalTokenCount: 120 };
  return [{ candidates: [{ content: { role: 'model', parts }, finishReason: 'STOP' }], usageMetadata }];
}

function responsesAnswer(...items: [item: object, ...deltas: object[]][]) {
  return [
    { type: 'response.created', response: { id: 'r', created_at: 1, model: 'gpt-5.2' } },
    ...items.flatMap(([item, ...deltas], output_index) => [
      { type: 'response.output_item.added', output_index, item },
      ...deltas.map((delta) => ({ output_index, ...delta })),
      { type: 'response.output_item.done', output_index, item },
    ]),
    { type: 'response.completed', response: { usage: { input_tokens: 100, output_tokens: 20 } } },
  ];
}

/** Each model thinks, calls a tool and then answers. All three want the seal of their thought back with the result. */
const PROVIDERS = [
  {
    protocol: 'anthropic',
    name: 'claude-sonnet-4-5',
    keyHeader: 'x-api-key',
    effort: /"thinking":\{"type":"enabled"/,
    answers: [
      anthropicAnswer(
        'tool_use',
        [
          { type: 'thinking', thinking: '' },
          { type: 'thinking_delta', thinking: 'Hm.' },
          { type: 'signature_delta', signature: 'SEAL' },
        ],
        [
          { type: 'tool_use', id: 'c', name: 'ReadFile', input: {} },
          { type: 'input_json_delta', partial_json: JSON.stringify(INPUT) },
        ],
      ),
      anthropicAnswer('end_turn', [
        { type: 'text', text: '' },
        { type: 'text_delta', text: 'Done.' },
      ]),
    ],
  },
  {
    protocol: 'gemini',
    name: 'gemini-3-pro',
    keyHeader: 'x-goog-api-key',
    effort: /"thinkingLevel":"high"/,
    answers: [
      geminiAnswer(
        { text: 'Hm.', thought: true },
        { functionCall: { name: 'ReadFile', args: INPUT }, thoughtSignature: 'SEAL' },
      ),
      geminiAnswer({ text: 'Done.' }),
    ],
  },
  {
    protocol: 'openai-responses',
    name: 'gpt-5.2',
    keyHeader: 'authorization',
    effort: /"effort":"high"/,
    answers: [
      responsesAnswer(
        [
          { type: 'reasoning', id: 't', encrypted_content: 'SEAL' },
          { type: 'response.reasoning_summary_text.delta', item_id: 't', summary_index: 0, delta: 'Hm.' },
        ],
        [
          {
            type: 'function_call',
            id: 'f',
            call_id: 'c',
            name: 'ReadFile',
            arguments: JSON.stringify(INPUT),
            status: 'completed',
          },
        ],
      ),
      responsesAnswer([
        { type: 'message', id: 'm' },
        { type: 'response.output_text.delta', item_id: 'm', delta: 'Done.' },
      ]),
    ],
  },
] as const;

for (const { protocol, name, keyHeader, effort, answers } of PROVIDERS) {
  test(`a turn with a thought and a tool call works over ${protocol}, also from a resumed session`, async () => {
    const requests: { headers: IncomingHttpHeaders; body: string }[] = [];
    await using server = createServer(async (request, response) => {
      const events = answers[requests.length] ?? answers[1];
      requests.push({ headers: request.headers, body: await readText(request) });
      response.writeHead(200, { 'content-type': 'text/event-stream', connection: 'close' });
      response.end(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''));
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const address = server.address();
    const model = { protocol, name, baseUrl: `http://127.0.0.1:${typeof address === 'object' && address?.port}/v1` };

    const session = await engine.open({ model: 'gpt-5' });
    await session.set('thought_level', 'high');
    Object.assign(session.model, model);
    writeFileSync(join(session.cwd, INPUT.path), 'quince');
    const { stopReason, usage } = await session.prompt('Read it');
    assert.deepEqual(
      [stopReason, session.said(), usage?.inputTokens, usage?.outputTokens],
      ['end_turn', 'Done.', 200, 40],
    );
    assert.partialDeepStrictEqual(session.updates(), [
      { sessionUpdate: 'agent_thought_chunk', content: { text: 'Hm.' } },
    ]);
    assert.match(String(requests[0]?.headers[keyHeader]), new RegExp(STUB_KEY));
    assert.match(String(requests[0]?.body), effort);

    const resumed = await engine.open({ resume: session.sessionId });
    Object.assign(resumed.model, model);
    await resumed.prompt('Again');
    assert.equal(requests.length, 3);
    for (const { body } of requests.slice(1)) assert.match(body, /Read it.*SEAL.*quince/);
  });
}
