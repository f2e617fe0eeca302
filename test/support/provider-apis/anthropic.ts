import { hash } from 'node:crypto';
import { imageSize } from 'image-size';
import { fieldsOf, itemsOf } from '../../../src/common/values.ts';
import { argumentsOf, type Fields, findToolFaults, type ProviderApi, piecesOf, usageOf } from './api.ts';

/** The length of the Base64, so a file may have three quarters of it. */
const MAX_PICTURE_LENGTH = 5 * 1024 * 1024;
const MAX_SIDE = 8_000;
/** With more pictures than this in a request, none may be larger than the smaller side. */
const MANY_PICTURES = 20;
const MAX_SIDE_OF_MANY = 2_000;
/** These models take a thought back only after the very words, tools and instructions before which it was thought. */
const BOUND_MODELS = /claude-(opus-5-5|sonnet-5-5|fable-5-[12])/;
/** The service announces that new kinds will come, of blocks and of events, which clients are to pass over. */
const NEW_BLOCK = { start: { type: 'new_block' }, deltas: [{ type: 'new_delta' }] };

export const anthropic: ProviderApi = {
  path: /^\/v1\/messages$/,

  *findFaults(body, model) {
    const messages = itemsOf(body.messages).map(fieldsOf);
    if (!body.max_tokens) yield 'max_tokens: Field required';
    if (/sonnet-4/.test(model) && Number(body.max_tokens) > 64_000)
      yield `max_tokens: ${body.max_tokens} > 64000, which is the maximum allowed number of output tokens for ${model}`;
    if (messages[0]?.role !== 'user') yield 'messages: first message must use the "user" role';
    if (messages.at(-1)?.role === 'assistant') yield 'This model does not support assistant message prefill';
    yield* findToolFaults(
      itemsOf(body.tools).map((tool) => ({ name: fieldsOf(tool).name, schema: fieldsOf(tool).input_schema })),
      true,
    );
    if (JSON.stringify(body).split('"cache_control"').length > 5) yield 'A maximum of 4 blocks with cache_control';

    const pictureCount = JSON.stringify(messages).split('"type":"image"').length - 1;
    const maxSide = pictureCount > MANY_PICTURES ? MAX_SIDE_OF_MANY : MAX_SIDE;
    const usedIds = new Set<unknown>();
    let open: unknown[] = [];
    for (const [index, { role, content }] of messages.entries()) {
      const blocks = blocksOf(content);
      const where = `messages.${index}`;
      if (blocks.length === 0) yield `${where}: all messages must have non-empty content`;
      const answered = blocks.filter(({ type }) => type === 'tool_result').map((block) => block.tool_use_id);
      if (open.some((id) => !answered.includes(id))) yield `${where}: tool_use ids were found without tool_result`;
      if (answered.some((id) => !open.includes(id))) yield `${where}: unexpected tool_use_id in tool_result blocks`;
      if (blocks.slice(0, answered.length).some(({ type }) => answered.length > 0 && type !== 'tool_result'))
        yield `${where}: tool_result blocks must come first`;
      const calls = blocks.filter(({ type }) => type === 'tool_use');
      open = calls.map(({ id }) => id);
      for (const { id, input } of calls) {
        if (!/^[\w-]+$/.test(String(id))) yield `${where}: tool_use.id: String should match pattern (${id})`;
        if (usedIds.has(id)) yield `${where}: \`tool_use\` ids must be unique (${id})`;
        if (typeof input !== 'object') yield `${where}: tool_use.input: Input should be a valid dictionary`;
        usedIds.add(id);
      }
      const parts = blocks.flatMap((block) => [block, ...itemsOf(block.content).map(fieldsOf)]);
      for (const { type, text, source, signature } of parts) {
        if (type === 'text' && !String(text).trim())
          yield `${where}: text content blocks must contain non-whitespace text`;
        if (type === 'image') yield* findPictureFaults(String(fieldsOf(source).data), maxSide, where);
        if (type !== 'thinking') continue;
        if (!String(signature).startsWith('SEAL')) yield `${where}: Invalid \`signature\` in \`thinking\` block`;
        if (BOUND_MODELS.test(model) && signature !== sealAfter(body, index))
          yield `${where}: The block is bound to a different conversation`;
      }
      if (role === 'assistant' && blocks.at(-1)?.type === 'thinking')
        yield `${where}: The final block in an assistant message cannot be \`thinking\``;
    }
    const lastAnswer = messages.findLast(({ role }) => role === 'assistant');
    const isInTools = blocksOf(messages.at(-1)?.content).some(({ type }) => type === 'tool_result');
    const { type, budget_tokens } = fieldsOf(body.thinking);
    const isBudgeted = type === 'enabled';
    if (isBudgeted && !(Number(budget_tokens) >= 1_024 && Number(budget_tokens) < Number(body.max_tokens)))
      yield '`max_tokens` must be greater than `thinking.budget_tokens`';
    if (isInTools && isBudgeted && blocksOf(lastAnswer?.content)[0]?.type !== 'thinking')
      yield 'When `thinking` is enabled, a final `assistant` message must start with a thinking block';
  },

  answer(reply, body, serial) {
    const { reasoning, text, toolCalls = [], finishReason = toolCalls.length > 0 ? 'tool_use' : 'end_turn' } = reply;
    const { input, output } = usageOf(reply);
    const seal = { type: 'signature_delta', signature: sealAfter(body, itemsOf(body.messages).length) };
    const blocks = [
      ...(reasoning === undefined
        ? []
        : [
            {
              start: { type: 'thinking', thinking: '', signature: '' },
              deltas: [...piecesOf(reasoning).map((thinking) => ({ type: 'thinking_delta', thinking })), seal],
            },
          ]),
      ...(text === undefined
        ? []
        : [
            {
              start: { type: 'text', text: '' },
              deltas: piecesOf(text).map((piece) => ({ type: 'text_delta', text: piece })),
            },
          ]),
    ];
    const calls = toolCalls.map(({ id = `toolu_${serial}`, name, input: given }, index) => ({
      start: { type: 'tool_use', id: `${id}${index || ''}`, name, input: {} },
      deltas: [{ type: 'input_json_delta', partial_json: argumentsOf(given) }],
    }));
    const usage = { input_tokens: input, output_tokens: 1 };
    const toEvents = ({ start, deltas }: { start: Fields; deltas: Fields[] }, index: number) => [
      { type: 'content_block_start', index, content_block: start },
      ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
      { type: 'content_block_stop', index },
    ];
    return {
      pieces: [
        {
          type: 'message_start',
          message: { id: `msg_${serial}`, type: 'message', role: 'assistant', model: body.model, content: [], usage },
        },
        ...blocks.flatMap(toEvents),
      ],
      rest: [
        ...[...calls, NEW_BLOCK].flatMap((block, index) => toEvents(block, blocks.length + index)),
        { type: 'new_event' },
        ...(finishReason === null
          ? []
          : [
              {
                type: 'message_delta',
                delta: { stop_reason: finishReason === 'length' ? 'max_tokens' : finishReason },
                usage: { output_tokens: output },
              },
              { type: 'message_stop' },
            ]),
      ],
    };
  },

  interrupt: (message) => ({ type: 'error', error: { type: 'overloaded_error', message } }),
};

function* findPictureFaults(data: string, maxSide: number, where: string) {
  if (data.length > MAX_PICTURE_LENGTH)
    yield `${where}: image exceeds 5 MB maximum: ${data.length} bytes > ${MAX_PICTURE_LENGTH} bytes`;
  const { width, height } = imageSize(Buffer.from(data, 'base64'));
  if (Math.max(width, height) > maxSide)
    yield `${where}: At least one of the image dimensions exceed max allowed size: ${maxSide} pixels`;
}

function blocksOf(content: unknown): Fields[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : itemsOf(content).map(fieldsOf);
}

function sealAfter({ system, tools, messages }: Fields, count: number): string {
  const before = JSON.stringify([system, tools, itemsOf(messages).slice(0, count)], (key, value) =>
    key === 'cache_control' ? undefined : value,
  );
  return `SEAL${hash('sha256', before)}`;
}
