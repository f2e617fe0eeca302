import type { ModelMessage, ToolResultPart } from 'ai';
import { isRecord } from '../../../../common/values.ts';
import { hasImages, mapOutputs, toPlainOutput, withoutRefusedImages, withoutThoughts } from './history.ts';

const KEPT_LENGTH = 1_000;
const SHORTENED_NOTE = '\n[The rest is left out, to fit the context. Ask for less at a time.]';
const LEFT_OUT_PICTURE = '[The picture is left out, to fit the context]';
const SKIPPED_NOTE = '[The work that followed this message is left out, to fit the context. Its changes still hold.]';

/** Each cut costs the provider's cache, so the next one should be far. */
const SHARE_AFTER_CUT = 0.4;
/** Providers count a picture by its pixels, and its length tells nothing. */
const PICTURE_WEIGHT = 'x'.repeat(6_000);

/** How much of the history the model no longer gets; see the entries "cut", "plain" and "left-out" of the journal. */
export interface Cut {
  shortened: number;
  skipped: number;
  unseen: number;
  thoughtless: number;
  plain: number[];
  leftOut: number[];
  /** It was taken after refusals that may have meant anything, also nothing but the provider's bad moment. */
  isGuess?: boolean;
}

export type Reason = 'tooLong' | 'tooManyBytes' | 'notTaken';

export interface Placed {
  message: ModelMessage;
  index: number;
  turn: number;
}

/** Each goes further than the one that was refused. */
export function cutsAfter(reason: Reason, kept: readonly Placed[], refused: Cut, guess?: Cut): Generator<Cut, void> {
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
export function cutInTime(kept: readonly Placed[], stored: Cut): Cut {
  const older = beforeNewestStep(kept);
  const aim = SHARE_AFTER_CUT * weigh(applyCut(older, stored));
  for (const cut of cutsWithin(older, stored)) {
    if (weigh(applyCut(older, cut)) > aim) continue;
    // Some models take their thoughts back only after the same words.
    return { ...cut, thoughtless: Math.max(cut.thoughtless, startOfNewestTurn(kept)) };
  }
  return stored;
}

export function weigh(messages: readonly ModelMessage[]): number {
  return JSON.stringify(messages, (_, value) => (isRecord(value) && value.type === 'file' ? PICTURE_WEIGHT : value))
    .length;
}

function earlierTurns(kept: readonly Placed[]): number[] {
  return [...new Set(kept.map(({ turn }) => turn))].slice(0, -1);
}

export function findUnanswered(placed: readonly Placed[]): number[] {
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

export function applyCut(kept: readonly Placed[], cut: Cut): ModelMessage[] {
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
