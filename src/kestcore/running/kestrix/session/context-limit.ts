import { isDeepStrictEqual } from 'node:util';
import type { ModelMessage } from 'ai';
import type { ModelAccess } from '../../../base/acp/kestrix-contract.ts';
import { ModelError } from '../model/failure.ts';
import type { HistorySpan } from '../tools/seen-files.ts';
import {
  applyCut,
  type Cut,
  cutInTime,
  cutsAfter,
  findUnanswered,
  type Placed,
  type Reason,
  weigh,
} from './context-cuts.ts';
import { createCallIds } from './history.ts';
import type { Entry, Journal } from './journal.ts';

/** A longer history is dear, as each step of a turn sends it again, and few models work as well with it. */
const USUAL_LIMIT = 200_000;
/** No provider's bad moment lasts for so many answers. What was left out of each of them is then gone for good. */
const GUESSES_TO_BELIEVE = 3;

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
