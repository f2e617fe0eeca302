import { isDeepStrictEqual } from 'node:util';
import type { ModelMessage, ToolResultPart } from 'ai';
import { isRecord } from '../../../../common/values.ts';
import type { ModelAccess } from '../../../base/acp/kestrix-contract.ts';
import { ModelError } from '../model/failure.ts';
import type { HistorySpan } from '../tools/seen-files.ts';
import {
  createCallIds,
  hasImages,
  mapOutputs,
  toPlainOutput,
  withoutRefusedImages,
  withoutThoughts,
} from './history.ts';
import type { Entry, Journal } from './journal.ts';

const KEPT_LENGTH = 1_000;
const SHORTENED_NOTE = '\n[The rest is left out, to fit the context. Ask for less at a time.]';
const LEFT_OUT_PICTURE = '[The picture is left out, to fit the context]';
const SKIPPED_NOTE = '[The work that followed this message is left out, to fit the context. Its changes still hold.]';

/** A longer history is dear, as each step of a turn sends it again, and few models work as well with it. */
const USUAL_LIMIT = 200_000;
/** Each cut costs the provider's cache, so the next one should be far. */
const SHARE_AFTER_CUT = 0.4;
/** Providers count a picture by its pixels, and its length tells nothing. */
const PICTURE_WEIGHT = 'x'.repeat(6_000);
/** No provider's bad moment lasts for so many answers. What was left out of each of them is then gone for good. */
const GUESSES_TO_BELIEVE = 3;

/** How much of the history the model no longer gets; see the entries "cut", "plain" and "left-out" of the journal. */
interface Cut {
  shortened: number;
  skipped: number;
  unseen: number;
  thoughtless: number;
  plain: number[];
  leftOut: number[];
  /** It was taken after refusals that may have meant anything, also nothing but the provider's bad moment. */
  isGuess?: boolean;
}

type Reason = 'tooLong' | 'tooManyBytes' | 'notTaken';

interface Placed {
  message: ModelMessage;
  index: number;
  turn: number;
}

/**
 * Asks with the history, or with less of it once it has passed the limit, and with less and less while the provider
 * finds it too long, which providers do not tell beforehand. A message that is too long by itself fails and is left out,
 * or every later one would fail too. The same goes for a message that the provider does not take, as for a picture of
 * too many pixels. But the cause may lie with the model, so such a message is kept until the next one fails with it and
 * is answered without it. Where nobody knows what a refusal meant, what was left out of one answer comes back with the
 * next request. If that is refused, too, it goes on from there, so that the model still has its latest answers.
 */
export async function askWithinContext<Answer>(
  journal: Journal,
  { name, contextLimit }: Pick<ModelAccess, 'name' | 'contextLimit'>,
  ask: (messages: ModelMessage[]) => Promise<Answer>,
  onShortened: () => Promise<void>,
): Promise<Answer> {
  const { kept, cut: stored, guesses } = readHistory(journal.entries, name);
  const guess = guesses.at(-1);
  const latest = journal.entries.findLast(({ type }) => type === 'size' || type === 'cut');
  const isOverLimit = latest?.type === 'size' && latest.tokens > (contextLimit || USUAL_LIMIT);
  const first = isOverLimit ? cutInTime(kept, stored) : stored;
  const reasons: Reason[] = [];
  let cuts: Iterator<Cut, unknown> = [first].values();
  let refusal: unknown;
  let refused: ModelMessage[] | undefined;

  for (let next = cuts.next(); !next.done; next = cuts.next()) {
    const cut = next.value;
    const messages = applyCut(kept, cut);
    if (refused && !isWorthAsking(messages, refused, reasons)) continue;
    try {
      const answer = await ask(messages);
      const sameCount = guesses.filter((each) => leavesOutTheSame(each, cut)).length + 1;
      if (cut.isGuess && sameCount < GUESSES_TO_BELIEVE) journal.append({ type: 'cut', ...cut });
      else if (cut !== stored || guess) {
        const { plain, leftOut, isGuess, ...counts } = cut;
        journal.append(
          { type: 'cut', ...counts },
          { type: 'plain', turns: plain },
          { type: 'left-out', turns: leftOut },
        );
      }
      // With a small model it is so at every message, and the user has been told.
      const isFirst = !isShorter(guess ?? stored);
      if (isFirst && (isShorter(cut) || reasons.some((reason) => reason !== 'notTaken'))) await onShortened();
      return answer;
    } catch (error) {
      const reason = refusalOf(error);
      if (!reason) throw error;
      // What was too long may also hold a picture that is not taken, and the other way round.
      if (reason !== reasons.at(-1)) cuts = cutsAfter(reason, kept, cut, refused ? undefined : guess);
      reasons.push(reason);
      refusal = error;
      refused = messages;
    }
  }
  if (reasons.at(-1) !== 'notTaken')
    journal.append({ type: 'left-out', turns: kept.slice(-1).map(({ turn }) => turn) });
  throw refusal;
}

function isShorter({ shortened, skipped }: Cut): boolean {
  return shortened + skipped > 0;
}

function leavesOutTheSame(a: Cut, b: Cut): boolean {
  return isDeepStrictEqual({ ...a, thoughtless: 0 }, { ...b, thoughtless: 0 });
}

function isWorthAsking(messages: ModelMessage[], refused: ModelMessage[], reasons: readonly Reason[]): boolean {
  // In a chat of short answers, the notes in their place are longer.
  if (reasons.at(-1) !== 'notTaken') return weigh(messages) < weigh(refused);
  // Some providers refuse by chance, as when a model's call makes no sense, and who knows less answers worse.
  const mayPass = reasons.length === 1 && refused.length > 1;
  return mayPass || !isDeepStrictEqual(messages, refused);
}

/** What is wrong with the history in the eyes of the provider, where anything is. */
function refusalOf(error: unknown): Reason | undefined {
  if (!(error instanceof ModelError)) return undefined;
  switch (error.failure.code) {
    case 'USER_LLM_PROVIDER_CONTEXT_TOO_LARGE':
      return error.hasTooManyBytes ? 'tooManyBytes' : 'tooLong';
    case 'USER_LLM_PROVIDER_INVALID_REQUEST':
    case 'USER_LLM_PROVIDER_UNSUPPORTED_MODEL':
      return 'notTaken';
    default:
      return undefined;
  }
}

/** Each goes further than the one that was refused. */
function cutsAfter(reason: Reason, kept: readonly Placed[], refused: Cut, guess?: Cut): Generator<Cut, void> {
  const rest = kept.filter(({ turn }) => !refused.leftOut.includes(turn));
  switch (reason) {
    case 'tooLong':
      return deeperCuts(rest, refused);
    case 'tooManyBytes':
      return cutsOfTheLarge(rest, refused);
    case 'notTaken':
      return cutsOfTheRefused(rest, refused, guess);
  }
}

/** Without its older pictures a history is small, and no word of it has to go. */
function* cutsOfTheLarge(kept: readonly Placed[], stored: Cut): Generator<Cut, void> {
  let cut = stored;
  const pictured = kept.filter(
    ({ message, index, turn }) => index >= stored.unseen && turn !== kept.at(-1)?.turn && hasImages(message),
  );
  for (const { index } of byHalves(pictured)) {
    cut = { ...cut, unseen: index + 1 };
    yield cut;
  }
  yield* deeperCuts(kept, cut);
}

/**
 * Thoughts are missed least. In the middle of a turn they are the likely cause, then a picture that a tool gave;
 * else it is what a turn holds that never got an answer. What leaves the rest out is tried last.
 */
function* cutsOfTheRefused(kept: readonly Placed[], stored: Cut, guess?: Cut): Generator<Cut> {
  const earlier = earlierTurns(kept);
  const unanswered = findUnanswered(kept).filter((turn) => earlier.includes(turn));
  const before = { ...stored, thoughtless: Math.max(stored.thoughtless, startOfNewestTurn(kept)) };
  const withoutPictures = (turns: number[]) => ({ ...before, plain: [...new Set([...stored.plain, ...turns])] });
  // The pictures of answered turns come back by themselves.
  const isGuess = stored.isGuess || kept.some(({ message, turn }) => unanswered.includes(turn) && hasImages(message));
  const cuts = [withoutPictures(unanswered), withoutPictures(earlier)].map((cut) => ({ ...cut, isGuess }));

  const newest = kept.at(-1);
  if (newest?.message.role === 'tool') {
    yield { ...stored, thoughtless: newest.index + 1 };
    const isPictured = kept.some(
      ({ message, turn }) => turn === newest.turn && message.role === 'tool' && hasImages(message),
    );
    if (isPictured) yield withoutPictures([newest.turn]);
  }
  yield* cuts;
  if (unanswered.length > 0) {
    yield* cuts.map((cut) => ({ ...cut, leftOut: [...stored.leftOut, ...unanswered], isGuess: true }));
  }
  if (!guess) return yield* cutsByHalves(kept, { ...before, isGuess: true });

  const taken = { ...guess, thoughtless: before.thoughtless };
  yield taken;
  // There may be more than one cause, as when a message fails while the chat is too long.
  yield* cutsAfter('notTaken', kept, taken);
}

/** For a refusal of which nobody knows whether it means the length. Each leaves at most half, so they are few. */
function* cutsByHalves(kept: readonly Placed[], stored: Cut): Generator<Cut, void> {
  let weight = weigh(applyCut(kept, stored));
  for (const cut of deeperCuts(kept, stored)) {
    const left = weigh(applyCut(kept, cut));
    if (left > weight / 2) continue;
    yield cut;
    weight = left;
  }
}

function startOfNewestTurn(kept: readonly Placed[]): number {
  return kept.find(({ turn }) => turn === kept.at(-1)?.turn)?.index ?? 0;
}

/** The first cut that leaves a good deal less; the user's words and the newest step stay. */
function cutInTime(kept: readonly Placed[], stored: Cut): Cut {
  const older = beforeNewestStep(kept);
  const aim = SHARE_AFTER_CUT * weigh(applyCut(older, stored));
  for (const cut of cutsWithin(older, stored)) {
    if (weigh(applyCut(older, cut)) > aim) continue;
    // Some models take their thoughts back only after the same words.
    return { ...cut, thoughtless: Math.max(cut.thoughtless, startOfNewestTurn(kept)) };
  }
  return stored;
}

function weigh(messages: readonly ModelMessage[]): number {
  return JSON.stringify(messages, (_, value) => (isRecord(value) && value.type === 'file' ? PICTURE_WEIGHT : value))
    .length;
}

function earlierTurns(kept: readonly Placed[]): number[] {
  return [...new Set(kept.map(({ turn }) => turn))].slice(0, -1);
}

function findUnanswered(placed: readonly Placed[]): number[] {
  return placed.flatMap(({ message, turn }, place) =>
    turn !== placed[place + 1]?.turn && message.role !== 'assistant' ? turn : [],
  );
}

/**
 * What the user asked for goes last: first long results of tools, then the model's steps, then whole earlier turns. The
 * newest step is what the model is about to work with, so it is touched only when cutting all before it is not enough.
 */
function* deeperCuts(kept: readonly Placed[], stored: Cut): Generator<Cut> {
  let cut = yield* cutsWithin(beforeNewestStep(kept), stored);
  if (kept.at(-1)?.message.role === 'tool') cut = yield* cutsWithin(kept, { ...cut, skipped: stored.skipped });

  const earlier = earlierTurns(kept);
  for (const last of byHalves(earlier)) {
    yield { ...cut, leftOut: [...stored.leftOut, ...earlier.filter((turn) => turn <= last)] };
  }
}

function beforeNewestStep(kept: readonly Placed[]): Placed[] {
  return kept.slice(
    0,
    kept.findLastIndex(({ message }) => message.role !== 'tool'),
  );
}

/** Returns the deepest. */
function* cutsWithin(messages: readonly Placed[], first: Cut): Generator<Cut, Cut> {
  let cut = first;
  const long = messages.filter(
    ({ index, message }) => index >= Math.max(cut.shortened, cut.skipped) && isLong(message),
  );
  for (const { index } of byHalves(long)) {
    cut = { ...cut, shortened: index + 1 };
    yield cut;
  }

  // A step ends after the results of its calls, which no provider takes without them.
  const stepEnds = messages.filter(
    ({ index, message }, place) =>
      index >= cut.skipped && message.role !== 'user' && messages[place + 1]?.message.role !== 'tool',
  );
  for (const { index } of byHalves(stepEnds)) {
    cut = { ...cut, skipped: index + 1 };
    yield cut;
  }
  return cut;
}

/** The item that ends the first half, then the one that ends half of the rest, and so on to the last. */
function* byHalves<Item>(items: readonly Item[]): Generator<Item> {
  for (let rest = items.length; rest > 0; ) {
    rest = Math.floor(rest / 2);
    yield* items.slice(-rest - 1, items.length - rest);
  }
}

export function findSpan(entries: readonly Entry[]): HistorySpan {
  const messages = entries.flatMap((entry) => (entry.type === 'message' ? entry.message : []));
  const { shortened = 0, skipped = 0 } = entries.findLast((entry) => entry.type === 'cut') ?? {};
  return { cut: Math.max(shortened, skipped), newestStep: messages.findLastIndex(({ role }) => role !== 'tool') };
}

/** The guesses are those since a request was last taken without one. */
function readHistory(entries: readonly Entry[], modelName: string): { kept: Placed[]; cut: Cut; guesses: Cut[] } {
  const all: Placed[] = [];
  // Kimi learns from its own ids which tool was called.
  const giveIds = /kimi/i.test(modelName) ? (message: ModelMessage) => message : createCallIds();
  let turn = -1;
  for (const entry of entries) {
    if (entry.type === 'turn') turn += 1;
    if (entry.type === 'message') all.push({ message: giveIds(entry.message), index: all.length, turn });
  }
  const leftOut = new Set(entries.flatMap((entry) => (entry.type === 'left-out' ? entry.turns : [])));
  const cuts = entries.filter((entry) => entry.type === 'cut');
  const sure = cuts.findLastIndex(({ isGuess }) => !isGuess);
  const { shortened = 0, skipped = 0, unseen = 0, thoughtless = 0 } = cuts[sure] ?? {};
  const [unanswered, newestTurn] = [findUnanswered(all), entries.findLastIndex(({ type }) => type === 'turn')];
  const inPlain = entries.flatMap((entry, place) =>
    entry.type === 'plain' ? entry.turns.filter((each) => place > newestTurn || unanswered.includes(each)) : [],
  );
  const plain = [...new Set(inPlain)];
  return {
    kept: all.filter((placed) => !leftOut.has(placed.turn)),
    cut: { shortened, skipped, unseen, thoughtless, plain, leftOut: [] },
    guesses: cuts.slice(sure + 1).map(({ type, ...cut }) => ({ unseen, thoughtless, plain, leftOut: [], ...cut })),
  };
}

function applyCut(kept: readonly Placed[], cut: Cut): ModelMessage[] {
  const { shortened, skipped, unseen, thoughtless, plain, leftOut } = cut;
  return kept.flatMap(({ message: whole, index, turn }): ModelMessage | [] => {
    if (leftOut.includes(turn)) return [];
    const isImageRefused = plain.includes(turn) || index < unseen;
    const bare = isImageRefused ? withoutRefusedImages(whole) : whole;
    const message = index < thoughtless ? withoutThoughts(bare) : bare;
    if (message.role !== 'user') return index < skipped ? [] : index < shortened ? shorten(message) : message;
    // A plain text is no message of the user: it asked the model to go on after a broken answer.
    if (typeof message.content === 'string') return index < skipped ? [] : message;
    if (index + 1 >= skipped) return message;
    return { ...message, content: [...message.content, { type: 'text', text: SKIPPED_NOTE }] };
  });
}

function isLong(message: ModelMessage): boolean {
  return JSON.stringify(shorten(message)).length < JSON.stringify(message).length;
}

/** Results, and the inputs of calls, which hold whole files. */
function shorten(message: ModelMessage): ModelMessage {
  if (message.role === 'tool') return mapOutputs(message, shortenOutput);
  if (message.role !== 'assistant' || typeof message.content === 'string') return message;
  const content = message.content.map((part) =>
    part.type === 'tool-call' ? { ...part, input: shortenInput(part.input) } : part,
  );
  return { ...message, content };
}

function shortenOutput(whole: ToolResultPart['output']): ToolResultPart['output'] {
  const output = toPlainOutput(whole, LEFT_OUT_PICTURE);
  return output.type === 'text' || output.type === 'error-text'
    ? { ...output, value: shortenText(output.value) }
    : output;
}

function shortenInput(input: unknown): unknown {
  if (typeof input === 'string') return shortenText(input);
  if (!isRecord(input)) return input;
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [name, shortenInput(value)]));
}

function shortenText(text: string): string {
  return text.length > 2 * KEPT_LENGTH ? text.slice(0, KEPT_LENGTH).toWellFormed() + SHORTENED_NOTE : text;
}
