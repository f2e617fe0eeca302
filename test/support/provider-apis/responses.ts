import { fieldsOf, itemsOf } from '../../../src/common/values.ts';
import { argumentsOf, type Fields, findToolFaults, type ProviderApi, piecesOf, usageOf } from './api.ts';

const ID_PREFIXES = new Map<unknown, string>([
  ['function_call', 'fc'],
  ['message', 'msg'],
  ['reasoning', 'rs'],
]);

/** OpenAI's newer API. */
export const responses: ProviderApi = {
  path: /^\/v1\/responses$/,

  *findFaults(body) {
    const items = itemsOf(body.input).map(fieldsOf);
    const open = new Set<unknown>();
    const thoughtIds = items.filter(({ type }) => type === 'reasoning').map(({ id }) => id);
    for (const [index, item] of items.entries()) {
      const { type = 'message', id, call_id } = item;
      const where = `Invalid 'input[${index}]'`;
      const prefix = ID_PREFIXES.get(type);
      if (typeof id === 'string' && prefix && !id.startsWith(prefix))
        yield `${where}.id: '${id}'. Expected '${prefix}'`;
      if (type === 'item_reference') yield `Item with id '${id}' not found. Items are not persisted`;
      if (type === 'function_call') {
        if (String(call_id).length > 64) yield `${where}.call_id: string too long`;
        open.add(call_id);
      }
      if (type === 'function_call_output' && !open.delete(call_id)) yield `No tool call found for ${call_id}`;
      // What was said after a thought is known by its id, and wants that thought before it.
      const thoughtId = /^(?:fc|msg)_(\d+)t/.exec(String(id))?.[1];
      if (thoughtId && !thoughtIds.includes(`rs_${thoughtId}`))
        yield `Item '${id}' of type '${type}' was provided without its required 'reasoning' item`;
      if (type !== 'reasoning') continue;
      if (!item.encrypted_content) yield `Item with id '${id}' not found. Items are not persisted`;
      const next = items[index + 1];
      if (!next || next.role === 'user' || next.type === 'function_call_output')
        yield `Item '${id}' of type 'reasoning' was provided without its required following item`;
    }
    if (open.size > 0) yield `No tool output found for function call ${[...open]}`;
    yield* findToolFaults(
      itemsOf(body.tools).map((tool) => ({ name: fieldsOf(tool).name, schema: fieldsOf(tool).parameters })),
      false,
    );
  },

  answer(reply, body, serial) {
    const { reasoning, text, toolCalls = [], finishReason } = reply;
    const { input, output } = usageOf(reply);
    const key = reasoning === undefined ? serial : `${serial}t`;
    const toEvents = ({ item, deltas = [] }: { item: Fields; deltas?: Fields[] }, output_index: number) => [
      { type: 'response.output_item.added', output_index, item },
      ...deltas.map((delta) => ({ output_index, item_id: item.id, ...delta })),
      { type: 'response.output_item.done', output_index, item },
    ];
    const thought = {
      item: { type: 'reasoning', id: `rs_${serial}`, encrypted_content: 'SEAL', summary: [] },
      deltas: piecesOf(reasoning).map((delta) => ({
        type: 'response.reasoning_summary_text.delta',
        summary_index: 0,
        delta,
      })),
    };
    const message = {
      item: { type: 'message', id: `msg_${key}`, role: 'assistant', content: [] },
      deltas: piecesOf(text).map((delta) => ({ type: 'response.output_text.delta', content_index: 0, delta })),
    };
    const spoken = [...(reasoning === undefined ? [] : [thought]), ...(text === undefined ? [] : [message])];
    const calls = toolCalls.map(({ id, name, input: given }, index) => ({
      item: {
        type: 'function_call',
        id: `fc_${key}${index}`,
        call_id: id ?? `call_${serial}_${index}`,
        name,
        arguments: argumentsOf(given),
        status: 'completed',
      },
    }));
    const usage = { input_tokens: input, output_tokens: output };
    const end =
      finishReason === 'length'
        ? { type: 'response.incomplete', response: { incomplete_details: { reason: 'max_output_tokens' }, usage } }
        : { type: 'response.completed', response: { usage } };
    return {
      pieces: [
        { type: 'response.created', response: { id: `resp_${serial}`, created_at: 1, model: body.model } },
        ...spoken.flatMap(toEvents),
      ],
      rest: [
        ...calls.flatMap((call, index) => toEvents(call, spoken.length + index)),
        ...(finishReason === null ? [] : [end]),
      ],
    };
  },

  interrupt: (message) => ({
    type: 'error',
    sequence_number: 1,
    error: { type: 'server_error', code: 'server_error', message },
  }),
};
