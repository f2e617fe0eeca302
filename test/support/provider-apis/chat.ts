import { fieldsOf, itemsOf, parseJson } from '../../../src/common/values.ts';
import { argumentsOf, findToolFaults, type ProviderApi, piecesOf, usageOf } from './api.ts';

const OPENAI_MODELS = /^(gpt-|o\d)/;
const NO_TOOLS_WITH_THOUGHTS = /^gpt-(5\.[4-9]|[6-9])/;

/** OpenAI's older API, which most other providers speak too. */
export const chat: ProviderApi = {
  path: /^\/v1\/chat\/completions$/,

  *findFaults(body, model) {
    let open: unknown[] = [];
    for (const [index, message] of itemsOf(body.messages).map(fieldsOf).entries()) {
      const where = `messages[${index}]`;
      if (message.role === 'tool') {
        if (typeof message.content !== 'string') yield `${where}: 'tool' messages take only text`;
        if (!open.includes(message.tool_call_id)) yield `${where}: 'tool' must be a response to 'tool_calls'`;
        open = open.filter((id) => id !== message.tool_call_id);
        continue;
      }
      const { role: roleBefore } = fieldsOf(itemsOf(body.messages)[index - 1]);
      if (message.role === 'user' && roleBefore === 'tool') yield "Unexpected role 'user' after role 'tool'";
      if (/devstral/.test(model) && message.role === 'user' && roleBefore === 'user')
        yield 'After the optional system message, conversation roles must alternate user/assistant/user/assistant/...';
      if (open.length > 0) yield "An assistant message with 'tool_calls' must be followed by tool messages";
      const calls = itemsOf(message.tool_calls).map(fieldsOf);
      open = calls.map(({ id }) => id);
      if (message.role === 'assistant' && !message.content && calls.length === 0) yield `${where}: content is required`;
      for (const { id, function: called } of calls) {
        if (OPENAI_MODELS.test(model) && String(id).length > 40)
          yield `${where}: tool_calls.id: string too long (${id})`;
        if (parseJson(String(fieldsOf(called).arguments)) === undefined) yield `${where}: arguments are not JSON`;
      }
    }
    if (open.length > 0) yield "An assistant message with 'tool_calls' must be followed by tool messages";
    const tools = itemsOf(body.tools).map((tool) => fieldsOf(fieldsOf(tool).function));
    yield* findToolFaults(
      tools.map(({ name, parameters }) => ({ name, schema: parameters })),
      false,
    );
    if (NO_TOOLS_WITH_THOUGHTS.test(model) && tools.length > 0 && body.reasoning_effort !== 'none')
      yield `Function tools with reasoning are not supported for ${model}. Please use /v1/responses instead`;
  },

  answer(reply) {
    const { toolCalls = [], finishReason = toolCalls.length > 0 ? 'tool_calls' : 'stop' } = reply;
    const { input, output } = usageOf(reply);
    const toChunk = (delta: object, finish_reason?: string) => ({
      id: 'stub',
      choices: [{ index: 0, delta, finish_reason }],
    });
    return {
      pieces: [
        ...piecesOf(reply.reasoning).map((reasoning_content) => toChunk({ reasoning_content })),
        ...piecesOf(reply.text).map((content) => toChunk({ content })),
      ],
      rest: [
        // Like many real providers it numbers its calls anew in every answer.
        ...toolCalls.map(({ name, input: given, id }, index) => {
          const call = { name, arguments: argumentsOf(given) };
          return toChunk({ tool_calls: [{ index, id: id ?? `call_${index}`, type: 'function', function: call }] });
        }),
        ...(finishReason === null ? [] : [toChunk({}, finishReason)]),
        {
          id: 'stub',
          choices: [],
          usage: { prompt_tokens: input, completion_tokens: output, total_tokens: input + output },
        },
      ],
    };
  },

  interrupt: (message) => ({ error: { message, type: 'server_error', code: 503 } }),
};
