import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { type FinishReason, type LanguageModelUsage, type ModelMessage, streamText, type ToolSet } from 'ai';
import { createLanguageModel, providerOptionsOf } from '../../../../common/models/language-model.ts';
import type { ModelAccess, ModelChoice, Retry } from '../../../base/acp/kestrix-contract.ts';
import { countAwake } from '../../../base/waiting.ts';
import type { ThoughtLevel } from './abilities.ts';
import { isUnknownEvent, ModelError, toModelError } from './failure.ts';
import { markForCache } from './prompt-cache.ts';
import { placeToolPictures } from './tool-pictures.ts';

const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 60_000;
/** For who has never answered: it may be starting, but rather its address is mistyped, or the model does not fit there. */
const PATIENCE_WITH_STRANGERS_MS = 3_000;
/** A server that ends its streams so is either none of a model, or never tells when it has finished. */
const ODD_END = /stream ended without/;
const MAX_ODD_ENDS = 2;
/** How often the user hears of a pause, so that it does not look like a standstill. */
const NEWS_INTERVAL_MS = 15_000;
/** For models over Anthropic's protocol that its library does not know. It would stop them after some 15 kB. */
const MAX_OUTPUT_TOKENS = 32_000;
/** What follows is shown as a new paragraph, where half a word would stand alone. */
const GO_ON =
  '[The connection broke here, and the user has read your words so far. Go on in a new paragraph: begin the sentence, list item, table or piece of code that was cut anew, and repeat nothing before it.]';

/** The addresses that have answered, and the models there that have. */
const known = new Set<string>();

export interface Question {
  instructions: string;
  messages: ModelMessage[];
  /** Only described to the model; the caller runs them. */
  tools?: ToolSet;
  thoughtLevel?: ThoughtLevel;
  /** How long a provider in trouble is waited for. */
  patienceMs: number;
  signal: AbortSignal;
  onPiece?(kind: 'text' | 'thought', text: string): Promise<void>;
  onRetry?(reason: string, retry: Retry): Promise<void>;
  /** The provider sent something. It need not be a part of the answer: some models think for long and show nothing. */
  onProgress?(): Promise<void>;
}

export interface RequestedCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
  /** The answer reached its limit in the middle of this call. */
  isCut?: boolean;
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
  await createLanguageModel({ protocol, name, baseUrl: 'http://localhost', isFullUrl: false }, '');
}

/**
 * Gives the function that asks this model. It waits out a passing failure, which the library would do for a moment and
 * without telling anyone. When words were shown before it, they stay, and the model goes on after them. A key that is
 * refused gives way to the next for good.
 */
export function connectModel(access: ModelAccess): (question: Question) => Promise<Answer> {
  const keys = [...access.apiKeys];
  /** Some models allow less than our guess. For them the library's own limit is tried, once. */
  let isGuessed = access.protocol === 'anthropic' && !/claude/i.test(access.name);
  let maxOutputTokens = isGuessed ? MAX_OUTPUT_TOKENS : undefined;
  const modelKey = `${access.baseUrl} ${access.name}`;
  /** Some gateways repeat a refusal until then, whatever they are asked. */
  let refusal = { endMs: 0, reason: '' };

  /** Whether the provider wants to be asked for a shorter answer, as it will be from now on. */
  function allowsLess(reason: string): boolean {
    const [, asked = 0, allowed = 0] = (/max_tokens: (\d+) > (\d+)/.exec(reason) ?? []).map(Number);
    if (allowed) {
      // The library knows what Claude's models allow, but not under the names of a gateway. It adds room for thoughts.
      maxOutputTokens = (maxOutputTokens ?? asked) - (asked - allowed);
      return maxOutputTokens > 0;
    }
    if (!isGuessed || !reason.includes('max_tokens')) return false;
    isGuessed = false;
    maxOutputTokens = undefined;
    return true;
  }

  function isStranger({ isNobodyThere, isServersFault }: ModelError): boolean {
    if (isNobodyThere) return !known.has(access.baseUrl);
    // Local servers, which alone do without encryption, tell lasting faults like passing ones.
    return isServersFault && access.baseUrl.startsWith('http:') && !known.has(modelKey);
  }

  return async (question) => {
    const [episodeId, startMs] = [randomUUID(), performance.now()];
    const tellRetry = (reason: string, attempts: number) =>
      question.onRetry?.(reason, { episodeId, attempts, elapsedMs: performance.now() - startMs });
    const restMs = refusal.endMs - startMs;
    if (restMs > FIRST_PAUSE_MS) await pause(restMs, question.signal, async () => tellRetry(refusal.reason, 1));

    const broken: ModelMessage[] = [];
    /** For how long each key that was tried since the last pause is at its limit. */
    let limitsMs: number[] = [];
    let oddEnds = 0;
    let waitedMs = 0;
    let pauseMs = 0;
    for (let attempts = 1; ; attempts += 1) {
      const endCount = countAwake();
      let said = '';
      const onPiece: Question['onPiece'] = async (kind, text) => {
        if (kind === 'text') said += text;
        await question.onPiece?.(kind, text);
      };
      const messages = [...question.messages, ...broken];
      try {
        const answer = await ask(access, keys[0] ?? '', { ...question, messages, onPiece }, maxOutputTokens);
        endCount();
        known.add(access.baseUrl).add(modelKey);
        return { ...answer, messages: [...broken, ...answer.messages] };
      } catch (thrown) {
        const awakeMs = endCount();
        question.signal.throwIfAborted();
        const error = toModelError(thrown, access.apiKeys);
        if (ODD_END.test(error.message)) oddEnds += 1;
        if (oddEnds > MAX_ODD_ENDS) {
          // What answers may be the page of a hotel's network, or a path without its "/v1".
          throw broken.length > 0 || said.trim() ? error : new ModelError('CONFIG_ERROR', error.message);
        }
        if (said.trim()) broken.push({ role: 'assistant', content: said }, { role: 'user', content: GO_ON });
        else waitedMs += awakeMs;

        if (allowsLess(error.message)) {
          // The next attempt asks for a shorter answer.
        } else if (error.isKeyRefused && !error.isPassing && keys.length > 1) {
          keys.shift();
        } else if (error.isKeyRefused && limitsMs.push(error.retryAfterMs ?? FIRST_PAUSE_MS) < keys.length) {
          keys.push(...keys.splice(0, 1));
        } else {
          const retryAfterMs = Math.min(...limitsMs, error.retryAfterMs ?? FIRST_PAUSE_MS);
          limitsMs = [];
          const patienceMs = isStranger(error)
            ? Math.min(question.patienceMs, PATIENCE_WITH_STRANGERS_MS)
            : question.patienceMs;
          if (!error.isPassing && retryAfterMs <= patienceMs) {
            refusal = { endMs: performance.now() + retryAfterMs, reason: error.message };
          }
          if (!error.isPassing || waitedMs >= patienceMs || retryAfterMs > patienceMs) throw error;
          if (error.isKeyRefused) keys.push(...keys.splice(0, 1));
          pauseMs = Math.max(retryAfterMs, Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
          waitedMs += pauseMs;
          await pause(pauseMs, question.signal, async () => tellRetry(error.message, attempts));
        }
      }
    }
  };
}

async function pause(lengthMs: number, signal: AbortSignal, tell: () => Promise<void>): Promise<void> {
  for (let restMs = lengthMs; restMs > 0; restMs -= NEWS_INTERVAL_MS) {
    await tell();
    await delay(Math.min(restMs, NEWS_INTERVAL_MS), undefined, { signal });
  }
}

async function ask(
  access: ModelAccess,
  apiKey: string,
  question: Question,
  maxOutputTokens: number | undefined,
): Promise<Answer> {
  const { tools, thoughtLevel = 'auto', signal } = question;
  const reasoning = thoughtLevel === 'auto' ? undefined : thoughtLevel;
  const { instructions, messages } = markForCache(access, question.instructions, question.messages);
  const result = streamText({
    model: await createLanguageModel(access, apiKey, question.onProgress),
    providerOptions: providerOptionsOf(access, reasoning !== undefined),
    instructions,
    messages: placeToolPictures(access, messages),
    tools,
    reasoning,
    maxOutputTokens,
    maxRetries: 0,
    abortSignal: signal,
    // The stream below brings the same error; the default would log it with the request.
    onError() {},
  });

  const calls: RequestedCall[] = [];
  /** An unknown event after which nothing more of the answer has come. */
  let passedOver: unknown;
  for await (const part of result.stream) {
    if (part.type === 'error') {
      if (!isUnknownEvent(part.error)) throw part.error;
      passedOver = part.error;
    }
    if (part.type.endsWith('-delta')) passedOver = undefined;
    if (part.type === 'tool-call') calls.push(part);
    if (part.type === 'text-delta' && part.text) await question.onPiece?.('text', part.text);
    if (part.type === 'reasoning-delta' && part.text) await question.onPiece?.('thought', part.text);
  }
  signal.throwIfAborted();

  const [said, usage, finishReason] = await Promise.all([result.responseMessages, result.usage, result.finishReason]);
  // At the end of an answer, such an event makes the library call it broken. Each repetition would be paid, and end so.
  if (finishReason === 'error' && passedOver) throw passedOver;
  if (finishReason === 'error' || finishReason === 'interrupted') {
    throw new ModelError('BROKE_OFF', 'The provider broke off its answer');
  }
  // The library answers malformed calls by itself; the caller answers every call, so that none is answered twice.
  const spoken = said.filter((message) => message.role === 'assistant');
  if (spoken.length === 0 && finishReason !== 'length' && finishReason !== 'content-filter') {
    throw new ModelError('EMPTY_RESPONSE', 'The model gave an empty answer');
  }
  const last = calls.length - 1;
  const told = calls.map((call, index) => ({ ...call, isCut: finishReason === 'length' && index === last }));
  return { messages: spoken, calls: told, usage, finishReason };
}
