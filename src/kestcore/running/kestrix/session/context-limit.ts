import type { ModelMessage, ToolResultPart } from 'ai';
import { isRecord } from '../../../../common/values.ts';
import { ModelError } from '../model/failure.ts';
import { inPlainWords } from './history.ts';
import type { Entry, Journal } from './journal.ts';

const KEPT_LENGTH = 1_000;
const SHORTENED_NOTE = '\n[The rest is left out, to fit the context. Ask for less at a time.]';
const SKIPPED_NOTE = '[The work that followed this message is left out, to fit the context. Its changes still hold.]';

/** How much of the history the model no longer gets; see the entries "cut", "plain" and "left-out" of the journal. */
interface Cut {
  shortened: number;
  skipped: number;
  unseen: number;
  plain: number[];
  leftOut: number[];
}

type Reason = 'tooLong' | 'tooManyBytes' | 'notTaken';

interface Placed {
  message: ModelMessage;
  index: number;
  turn: number;
}

/**
 * Asks with the history, and with less and less of it while the provider finds it too long. Providers do not tell
 * beforehand. A message that is too long by itself fails and is left out, or every later one would fail too.
 * The same goes for a message that the provider does not take, as for a picture of too many pixels. But the cause may
 * lie with the model, so such a message is kept until the next one fails with it and is answered without it.
 */
export async function askWithinContext<Answer>(
  journal: Journal,
  ask: (messages: ModelMessage[]) => Promise<Answer>,
  onShortened: () => Promise<void>,
): Promise<Answer> {
  const { kept, cut: stored } = readHistory(journal.entries);
  const reasons: Reason[] = [];
  let cuts: Iterator<Cut, unknown> = [stored].values();
  let refusal: unknown;

  for (let next = cuts.next(); !next.done; next = cuts.next()) {
    const cut = next.value;
    try {
      const answer = await ask(applyCut(kept, cut));
      if (cut !== stored) {
        const { plain, leftOut, ...counts } = cut;
        journal.append(
          { type: 'cut', ...counts },
          { type: 'plain', turns: plain },
          { type: 'left-out', turns: leftOut },
        );
        if (reasons.some((reason) => reason !== 'notTaken')) await onShortened();
      }
      return answer;
    } catch (error) {
      const reason = refusalOf(error);
      if (!reason) throw error;
      // What was too long may also hold a picture that is not taken, and the other way round.
      if (reason !== reasons.at(-1)) cuts = cutsAfter(reason, kept, cut);
      reasons.push(reason);
      refusal = error;
    }
  }
  if (reasons.at(-1) !== 'notTaken')
    journal.append({ type: 'left-out', turns: kept.slice(-1).map(({ turn }) => turn) });
  throw refusal;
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
function cutsAfter(reason: Reason, kept: readonly Placed[], refused: Cut): Generator<Cut, void> {
  const rest = kept.filter(({ turn }) => !refused.leftOut.includes(turn));
  switch (reason) {
    case 'tooLong':
      return deeperCuts(rest, refused);
    case 'tooManyBytes':
      return cutsOfTheLarge(rest, refused);
    case 'notTaken':
      return cutsOfTheRefused(rest, refused);
  }
}

/** Without its older pictures a history is small, and no word of it has to go. */
function* cutsOfTheLarge(kept: readonly Placed[], stored: Cut): Generator<Cut, void> {
  let cut = stored;
  const pictured = kept.filter(
    ({ message, index, turn }) => index >= stored.unseen && turn !== kept.at(-1)?.turn && hasPicture(message),
  );
  for (const { index } of byHalves(pictured)) {
    cut = { ...cut, unseen: index + 1 };
    yield cut;
  }
  yield* deeperCuts(kept, cut);
}

function hasPicture({ role, content }: ModelMessage): boolean {
  return role === 'user' && typeof content !== 'string' && content.some(({ type }) => type !== 'text');
}

/** The cause is most likely in a turn that never got an answer. What leaves the rest out for good is tried last. */
function* cutsOfTheRefused(kept: readonly Placed[], stored: Cut): Generator<Cut> {
  const earlier = earlierTurns(kept);
  const unanswered = findUnanswered(kept).filter((turn) => earlier.includes(turn));
  const inPlain = (turns: number[]) => ({ ...stored, plain: [...new Set([...stored.plain, ...turns])] });
  const [some, all] = [inPlain(unanswered), inPlain(earlier)];
  const cuts = all.plain.length > some.plain.length ? [some, all] : [some];
  yield* cuts.filter(({ plain }) => plain.length > stored.plain.length);
  if (unanswered.length > 0) yield* cuts.map((cut) => ({ ...cut, leftOut: [...stored.leftOut, ...unanswered] }));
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
  const older = kept.slice(
    0,
    kept.findLastIndex(({ message }) => message.role !== 'tool'),
  );
  let cut = yield* cutsWithin(older, stored);
  if (kept.at(-1)?.message.role === 'tool') cut = yield* cutsWithin(kept, { ...cut, skipped: stored.skipped });

  const earlier = earlierTurns(kept);
  for (const last of byHalves(earlier)) {
    yield { ...cut, leftOut: [...stored.leftOut, ...earlier.filter((turn) => turn <= last)] };
  }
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

function readHistory(entries: readonly Entry[]): { kept: Placed[]; cut: Cut } {
  const all: Placed[] = [];
  let turn = -1;
  for (const entry of entries) {
    if (entry.type === 'turn') turn += 1;
    if (entry.type === 'message') all.push({ message: entry.message, index: all.length, turn });
  }
  const leftOut = new Set(entries.flatMap((entry) => (entry.type === 'left-out' ? entry.turns : [])));
  const { shortened = 0, skipped = 0, unseen = 0 } = entries.findLast((entry) => entry.type === 'cut') ?? {};
  const [unanswered, newestTurn] = [findUnanswered(all), entries.findLastIndex(({ type }) => type === 'turn')];
  const inPlain = entries.flatMap((entry, place) =>
    entry.type === 'plain' ? entry.turns.filter((each) => place > newestTurn || unanswered.includes(each)) : [],
  );
  const plain = [...new Set(inPlain)];
  return {
    kept: all.filter((placed) => !leftOut.has(placed.turn)),
    cut: { shortened, skipped, unseen, plain, leftOut: [] },
  };
}

function applyCut(kept: readonly Placed[], { shortened, skipped, unseen, plain, leftOut }: Cut): ModelMessage[] {
  return kept.flatMap(({ message: whole, index, turn }): ModelMessage | [] => {
    if (leftOut.includes(turn)) return [];
    const isPlain = plain.includes(turn) || (whole.role === 'user' && index < unseen);
    const message = isPlain ? inPlainWords(whole) : whole;
    if (message.content.length === 0) return [];
    if (message.role !== 'user') return index < skipped ? [] : index < shortened ? shorten(message) : message;
    if (index + 1 >= skipped || typeof message.content === 'string') return message;
    return { ...message, content: [...message.content, { type: 'text', text: SKIPPED_NOTE }] };
  });
}

function isLong(message: ModelMessage): boolean {
  return JSON.stringify(shorten(message)).length < JSON.stringify(message).length;
}

/** Results, and the inputs of calls, which hold whole files. */
function shorten(message: ModelMessage): ModelMessage {
  if (message.role === 'tool') {
    const content = message.content.map((part) =>
      part.type === 'tool-result' ? { ...part, output: shortenOutput(part.output) } : part,
    );
    return { ...message, content };
  }
  if (message.role !== 'assistant' || typeof message.content === 'string') return message;
  const content = message.content.map((part) =>
    part.type === 'tool-call' ? { ...part, input: shortenInput(part.input) } : part,
  );
  return { ...message, content };
}

function shortenOutput(output: ToolResultPart['output']): ToolResultPart['output'] {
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
