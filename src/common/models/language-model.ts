import type { LanguageModel, ProviderMetadata } from 'ai';
import { limitAnswers } from '../limited-fetch.ts';
import { fieldsOf, itemsOf } from '../values.ts';
import type { ModelProtocol } from './protocols.ts';

/** Pictures come in Base64, and a streamed answer in some 300 bytes for each word. */
const MAX_ANSWER_BYTES = 128 * 1024 * 1024;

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
    fetch: limitAnswers(MAX_ANSWER_BYTES, access.isFullUrl ? fetchFullUrl : undefined, {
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
