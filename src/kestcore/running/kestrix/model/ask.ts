import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import {
  APICallError,
  type FinishReason,
  type LanguageModelUsage,
  type ModelMessage,
  streamText,
  type ToolSet,
} from 'ai';
import { createLanguageModel, providerOptionsOf } from '../../../../common/models/language-model.ts';
import type { ModelAccess, ModelChoice, Retry } from '../../../base/acp/kestrix-contract.ts';
import type { ThoughtLevel } from './abilities.ts';
import { ModelError, toModelError } from './failure.ts';

const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;

export interface Question {
  instructions?: string;
  messages: ModelMessage[];
  /** Only described to the model; the caller runs them. */
  tools?: ToolSet;
  thoughtLevel?: ThoughtLevel;
  maxRetries: number;
  signal: AbortSignal;
  onPiece?(kind: 'text' | 'thought', text: string): Promise<void>;
  onRetry?(reason: string, retry: Retry): Promise<void>;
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

/** Loads the library of a provider that will soon be asked. Making a model sends nothing. */
export async function prepareModel({ protocol, name }: ModelChoice): Promise<void> {
  await createLanguageModel({ protocol, name, baseUrl: '', isFullUrl: false }, '');
}

/**
 * Gives the function that asks this model. It tries again after a passing failure, which the library would do without
 * telling anyone. It goes on to the next key when one is refused, and stays with it.
 */
export function connectModel(access: ModelAccess): (question: Question) => Promise<Answer> {
  let keyIndex = 0;
  return async (question) => {
    const [episodeId, startMs] = [randomUUID(), Date.now()];
    let retriesOfKey = 0;
    for (let attempts = 1; ; attempts += 1) {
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
        if (hasSpoken) throw error;
        if (APICallError.isInstance(thrown) && thrown.isRetryable && retriesOfKey < question.maxRetries) {
          await question.onRetry?.(error.message, { episodeId, attempts, elapsedMs: Date.now() - startMs });
          await delay(pauseMsAfter(thrown, retriesOfKey), undefined, { signal: question.signal });
          retriesOfKey += 1;
        } else if (error.isKeyRefused && keyIndex + 1 < access.apiKeys.length) {
          keyIndex += 1;
          retriesOfKey = 0;
        } else {
          throw error;
        }
      }
    }
  };
}

function pauseMsAfter({ responseHeaders: headers = {} }: APICallError, retryCount: number): number {
  const wishedMs = Number(headers['retry-after-ms'] ?? Number(headers['retry-after']) * 1_000);
  return wishedMs >= 0 && wishedMs <= LONGEST_PAUSE_MS ? wishedMs : FIRST_PAUSE_MS * 2 ** retryCount;
}

async function ask(access: ModelAccess, apiKey: string, question: Question): Promise<Answer> {
  const { instructions, messages, tools, thoughtLevel = 'auto', signal } = question;
  const reasoning = thoughtLevel === 'auto' ? undefined : thoughtLevel;
  const result = streamText({
    model: await createLanguageModel(access, apiKey),
    providerOptions: providerOptionsOf(access, reasoning !== undefined),
    instructions,
    messages,
    tools,
    reasoning,
    maxRetries: 0,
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
    throw new ModelError('BROKE_OFF', 'The provider broke off its answer');
  }
  // The library answers malformed calls by itself; the caller answers every call, so that none is answered twice.
  const spoken = said.filter((message) => message.role === 'assistant');
  if (spoken.length === 0 && finishReason !== 'length' && finishReason !== 'content-filter') {
    throw new ModelError('EMPTY_RESPONSE', 'The model gave an empty answer');
  }
  return { messages: spoken, calls, usage, finishReason };
}
