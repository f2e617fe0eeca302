import { fieldsOf, itemsOf } from '../../../src/common/values.ts';
import { type ProviderApi, piecesOf, usageOf } from './api.ts';

export const gemini: ProviderApi = {
  path: /^\/v1(beta)?\/models\/[^/]+:streamGenerateContent\?alt=sse$/,

  *findFaults(body, model) {
    const contents = itemsOf(body.contents).map((content) => {
      const { role, parts } = fieldsOf(content);
      return { role, parts: itemsOf(parts).map(fieldsOf) };
    });
    if (contents[0]?.role !== 'user') yield 'Please ensure that the first content has the role user';
    const newestQuestion = contents.findLastIndex(
      ({ role, parts }) => role === 'user' && parts.some((part) => part.text),
    );
    for (const [index, { parts }] of contents.entries()) {
      if (parts.length === 0) yield `contents[${index}].parts must not be empty`;
      const calls = parts.filter((part) => part.functionCall);
      if (calls.length === 0) continue;
      const results = contents[index + 1]?.parts.filter((part) => part.functionResponse) ?? [];
      if (results.length !== calls.length) yield 'The number of function response parts must equal that of the calls';
      if (contents[index - 1]?.role !== 'user') yield 'A function call must come immediately after a user turn';
      if (index > newestQuestion && /gemini-[3-9]/.test(model) && !calls[0]?.thoughtSignature)
        yield `Function call is missing a thought_signature in functionCall parts (${index})`;
    }
    for (const tool of itemsOf(body.tools).flatMap((each) => itemsOf(fieldsOf(each).functionDeclarations))) {
      const { name } = fieldsOf(tool);
      if (!/^[a-zA-Z_][\w.:-]{0,63}$/.test(String(name))) yield `Invalid function name ${name}`;
    }
  },

  answer(reply) {
    const { toolCalls = [], finishReason = 'STOP' } = reply;
    const { input, output } = usageOf(reply);
    const toChunk = (parts: object[], more: object = {}) => ({
      candidates: [{ content: { role: 'model', parts }, index: 0, ...more }],
    });
    const calls = toolCalls.map(({ name, input: args }, index) => ({
      functionCall: { name, args },
      ...(index === 0 && { thoughtSignature: 'SEAL' }),
    }));
    const usageMetadata = { promptTokenCount: input, candidatesTokenCount: output, totalTokenCount: input + output };
    const end = finishReason === null ? {} : { finishReason: finishReason === 'length' ? 'MAX_TOKENS' : finishReason };
    return {
      pieces: [
        ...piecesOf(reply.reasoning).map((text) => toChunk([{ text, thought: true }])),
        ...piecesOf(reply.text).map((text) => toChunk([{ text }])),
      ],
      rest: [{ ...toChunk(calls, end), usageMetadata }],
    };
  },

  interrupt: (message) => ({ error: { code: 503, message, status: 'UNAVAILABLE' } }),
};
