import { type FinishReason, type LanguageModelUsage, type ModelMessage, streamText, type ToolSet } from 'ai';
import type { ModelAccess } from '../../../base/acp/kestrix-contract.ts';
import type { ThoughtLevel } from './abilities.ts';
import { ModelError, toModelError } from './failure.ts';
import { createLanguageModel, providerOptionsOf } from './language-model.ts';

export interface Question {
  instructions?: string;
  messages: ModelMessage[];
  /** Only described to the model; the caller runs them. */
  tools?: ToolSet;
  thoughtLevel?: ThoughtLevel;
  maxRetries: number;
  signal: AbortSignal;
  onPiece?(kind: 'text' | 'thought', text: string): Promise<void>;
}

export interface RequestedCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
}

export interface Answer {
  /** To add to the history. */
  messages: ModelMessage[];
  calls: RequestedCall[];
  usage: LanguageModelUsage;
  finishReason: FinishReason;
}

/** Gives the function that asks this model. It goes on to the next key when one is refused, and stays with it. */
export function connectModel(access: ModelAccess): (question: Question) => Promise<Answer> {
  let keyIndex = 0;
  return async (question) => {
    for (;;) {
      let hasSpoken = false;
      const onPiece: Question['onPiece'] = async (kind, text) => {
        hasSpoken = true;
        await question.onPiece?.(kind, text);
      };
      try {
        return await ask(access, access.apiKeys[keyIndex] ?? '', { ...question, onPiece });
      } catch (thrown) {
        question.signal.throwIfAborted();
        const error = toModelError(thrown, access.apiKeys);
        if (!error.isKeyRefused || hasSpoken || keyIndex + 1 >= access.apiKeys.length) throw error;
        keyIndex += 1;
      }
    }
  };
}

async function ask(access: ModelAccess, apiKey: string, question: Question): Promise<Answer> {
  const { instructions, messages, tools, thoughtLevel = 'auto', maxRetries, signal } = question;
  const reasoning = thoughtLevel === 'auto' ? undefined : thoughtLevel;
  const result = streamText({
    model: await createLanguageModel(access, apiKey),
    providerOptions: providerOptionsOf(access, reasoning !== undefined),
    instructions,
    messages,
    tools,
    reasoning,
    maxRetries,
    abortSignal: signal,
    // The stream below brings the same error; the default would log it with the request.
    onError() {},
  });

  const calls: RequestedCall[] = [];
  for await (const part of result.stream) {
    if (part.type === 'error') throw part.error;
    if (part.type === 'tool-call') calls.push(part);
    if (part.type === 'text-delta' && part.text) await question.onPiece?.('text', part.text);
    if (part.type === 'reasoning-delta' && part.text) await question.onPiece?.('thought', part.text);
  }
  signal.throwIfAborted();

  const [said, usage, finishReason] = await Promise.all([result.responseMessages, result.usage, result.finishReason]);
  if (finishReason === 'error' || finishReason === 'interrupted') {
    throw new ModelError('GATEWAY_ERROR', 'The provider broke off its answer');
  }
  // The library answers malformed calls by itself; the caller answers every call, so that none is answered twice.
  const spoken = said.filter((message) => message.role === 'assistant');
  if (spoken.length === 0 && finishReason !== 'length' && finishReason !== 'content-filter') {
    throw new ModelError('EMPTY_RESPONSE', 'The model gave an empty answer');
  }
  return { messages: spoken, calls, usage, finishReason };
}
