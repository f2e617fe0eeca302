import type { LanguageModel, ProviderMetadata } from 'ai';
import { limitAnswers } from '../limited-fetch.ts';
import { fieldsOf, itemsOf } from '../values.ts';
import type { ModelProtocol } from './protocols.ts';

/** Pictures come in Base64, and a streamed answer in some 300 bytes for each word. */
const MAX_ANSWER_BYTES = 128 * 1024 * 1024;

/** How a provider tells that the model has finished. In what the model itself says, quotes are escaped. */
const FINISH = /"(finish_?reason": ?"\w|type": ?"(message_stop|response\.(completed|incomplete))")/gi;
const MAX_FINISH_LENGTH = 40;

interface ModelAddress {
  protocol: ModelProtocol;
  name: string;
  baseUrl: string;
  isFullUrl: boolean;
}

/**
 * An empty `apiKey` is passed as it is, which keeps the libraries from taking one out of the environment. `onPiece` hears
 * also of what they keep to themselves, such as the signs of life of a model that thinks.
 */
export async function createLanguageModel(
  access: ModelAddress,
  apiKey: string,
  onPiece?: () => Promise<void>,
): Promise<LanguageModel> {
  const fetchFullUrl: typeof fetch = (_, init) => fetch(access.baseUrl, init);
  const settings = {
    baseURL: access.baseUrl,
    apiKey,
    fetch: limitAnswers(MAX_ANSWER_BYTES, endWholeAnswers(access.isFullUrl ? fetchFullUrl : fetch), {
      isStreamOneAnswer: true,
      onPiece,
    }),
  };
  switch (access.protocol) {
    case 'openai-compatible': {
      const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
      const options = { name: 'custom', includeUsage: true, transformRequestBody: moveCacheMarks };
      return createOpenAICompatible({ ...settings, ...options })(access.name);
    }
    case 'openai-chat':
      return (await import('@ai-sdk/openai')).createOpenAI(settings).chat(access.name);
    case 'openai-responses':
      return (await import('@ai-sdk/openai')).createOpenAI(settings).responses(access.name);
    case 'anthropic':
      return (await import('@ai-sdk/anthropic')).createAnthropic(settings)(access.name);
    case 'gemini':
      return (await import('@ai-sdk/google')).createGoogle(settings)(access.name);
  }
}

/** Some servers drop the connection instead of ending it. A whole answer would count as broken, and be paid again. */
function endWholeAnswers(send: typeof fetch): typeof fetch {
  return async (address, request) => {
    const response = await send(address, request);
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream');
    if (!response.body || !isStream) return response;

    const reader = response.body.getReader();
    let finishCount = 0;
    let tail = '';
    const stream = new ReadableStream<Uint8Array>({
      async pull(controller) {
        try {
          const { value } = await reader.read();
          if (!value) return controller.close();
          const text = tail + new TextDecoder('latin1').decode(value);
          const counted = text.replace(FINISH, () => {
            finishCount += 1;
            return '';
          });
          tail = counted.slice(-MAX_FINISH_LENGTH);
          controller.enqueue(value);
        } catch (error) {
          // Some say it with every piece, as Google's older models do, and then it tells nothing.
          if (finishCount !== 1) throw error;
          controller.close();
        }
      },
      cancel: (reason) => reader.cancel(reason),
    });
    return new Response(stream, response);
  };
}

export function providerOptionsOf(access: ModelAddress, isReasoning: boolean): ProviderMetadata | undefined {
  switch (access.protocol) {
    case 'openai-responses':
      // The history is ours: a response stored with the provider would be gone after a change of key or address.
      return { openai: { store: false } };
    case 'gemini':
      return isReasoning ? { google: { thinkingConfig: { includeThoughts: true } } } : undefined;
    default:
      return undefined;
  }
}

/** Gateways look for the mark of Claude's cache in a part of the content. The library sets it beside a plain text. */
function moveCacheMarks(body: Record<string, unknown>): Record<string, unknown> {
  const messages = itemsOf(body.messages).map((message) => {
    const { cache_control, ...rest } = fieldsOf(message);
    if (!cache_control || typeof rest.content !== 'string' || rest.role === 'tool') return message;
    return { ...rest, content: [{ type: 'text', text: rest.content, cache_control }] };
  });
  return { ...body, messages };
}
