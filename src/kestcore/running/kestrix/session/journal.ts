import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelMessage } from 'ai';
import { isRecord, parseJson } from '../../../../common/values.ts';
import type { KestrixMode } from '../../../base/acp/kestrix-contract.ts';
import type { ThoughtLevel } from '../model/abilities.ts';

/** A session is the sum of its entries, one JSON line each, so a crash can cost no more than the last of them. */
export type Entry =
  | { type: 'turn'; turnId: string | undefined }
  | { type: 'message'; message: ModelMessage }
  | { type: 'mode'; mode: KestrixMode }
  | { type: 'thought-level'; level: ThoughtLevel }
  | { type: 'grant'; grant: string }
  /** The model is no longer sent these turns, which are counted from 0. */
  | { type: 'left-out'; turns: number[] }
  /** What the provider counted for the latest request and its answer. */
  | { type: 'size'; tokens: number }
  /** This model takes no pictures. */
  | { type: 'blind'; server: string | undefined; name: string }
  /**
   * Of these turns the model gets no pictures. Those that had an answer are whole again from the next turn on, whose
   * model may take them.
   */
  | { type: 'plain'; turns: number[] }
  /**
   * Of the session's first `shortened` messages the model gets only the beginnings; of the first `skipped` only the
   * user's; of the first `unseen` no pictures; of the first `thoughtless` none of its thoughts. A guess held for one
   * answer, and names the turns that this was given without, or without their pictures.
   */
  | {
      type: 'cut';
      shortened: number;
      skipped: number;
      unseen?: number;
      thoughtless?: number;
      isGuess?: boolean;
      plain?: number[];
      leftOut?: number[];
    };

export interface Journal {
  sessionId: string;
  entries: readonly Entry[];
  append(...entries: Entry[]): void;
  /** Puts the entries out of a power cut's reach: the chat keeps its rows, and would know more than the model. */
  flush(): Promise<void>;
}

export function createJournals(folder: string) {
  // The id comes from outside and becomes a file name.
  const pathOf = (sessionId: string) => join(folder, `${encodeURIComponent(sessionId)}.jsonl`);

  function wrap(sessionId: string, entries: Entry[]): Journal {
    return {
      sessionId,
      entries,
      append(...added) {
        // The break comes first, so that a line cut short by a crash does not swallow the next one.
        appendFileSync(pathOf(sessionId), added.map((entry) => `\n${JSON.stringify(entry)}`).join(''), { mode: 0o600 });
        entries.push(...added);
      },
      async flush() {
        try {
          await using file = await open(pathOf(sessionId), 'r+');
          await file.datasync();
        } catch (error) {
          console.error('[kestrix] A power cut may take the last entries of a session:', error);
        }
      },
    };
  }

  return {
    create(entries: readonly Entry[] = []): Journal {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      const journal = wrap(randomUUID(), []);
      journal.append(...entries);
      return journal;
    },

    /** Nothing also for a file without entries, as a power cut leaves it. The history is then told anew. */
    find(sessionId: string): Journal | undefined {
      if (!existsSync(pathOf(sessionId))) return undefined;
      const entries = readFileSync(pathOf(sessionId), 'utf8').split('\n').map(parseJson).filter(isEntry);
      return entries.length > 0 ? wrap(sessionId, entries) : undefined;
    },

    remove: (sessionId: string) => rmSync(pathOf(sessionId), { force: true }),
  };
}

/** What a fork starts with; nothing when there is no such turn. Approvals stay with the conversation that gave them. */
export function entriesToFork(entries: readonly Entry[], throughTurnId: string | undefined): Entry[] | undefined {
  const copied = entries.filter((entry) => entry.type !== 'grant');
  if (throughTurnId === undefined) return copied;
  const start = copied.findLastIndex((entry) => entry.type === 'turn' && entry.turnId === throughTurnId);
  if (start < 0) return undefined;
  const end = copied.findIndex((entry, index) => index > start && entry.type === 'turn');
  return end < 0 ? copied : copied.slice(0, end);
}

function isEntry(value: unknown): value is Entry {
  return isRecord(value) && typeof value.type === 'string';
}
