import type { Database } from '../../base/database/database.ts';
import { type MessageRow, textOf } from './row.ts';

const MARKERS = /\[\[\/?KEST_[A-Z_]+\]\]/g;
const SPACE = 0x20;
/** SQLite's own: a part of the index is rewritten once so many of its rows are gone. */
const TIDY_PERCENTAGE = 10;
const PREVIEW_LEAD = 80;
const PREVIEW_LENGTH = 320;

export function createSearchIndex({ sql }: Database) {
  function add(seq: number, row: MessageRow): void {
    if (row.type !== 'text' || row.hidden) return;
    const text = fold(visibleText(row));
    sql('INSERT INTO message_trigrams (rowid, text) VALUES (?, ?)').run(seq, text);
    sql('INSERT INTO message_short_grams (rowid, grams) VALUES (?, ?)').run(seq, listShortGrams(text));
  }

  return {
    add,

    /**
     * By default, deleting many rows has the index rewrite all of itself at once, over and over. Off during that, it
     * sheds what is gone bit by bit with later writes.
     */
    setTidying(isOn: boolean): void {
      for (const table of ['message_trigrams', 'message_short_grams']) {
        sql(`INSERT INTO ${table} (${table}, rank) VALUES ('deletemerge', CAST(? AS INTEGER))`).run(
          isOn ? TIDY_PERCENTAGE : 0,
        );
      }
    },

    replace(seq: number, row: MessageRow): void {
      if (row.type !== 'text') return;
      sql('DELETE FROM message_trigrams WHERE rowid = ?').run(seq);
      sql('DELETE FROM message_short_grams WHERE rowid = ?').run(seq);
      add(seq, row);
    },

    /** The places of the rows that hold the keyword, the last stored first. */
    find(keyword: string, offset: number, limit: number): number[] {
      const text = fold(normalize(keyword));
      if (text === '') return [];
      const codePoints = Array.from(text, (character) => character.codePointAt(0) ?? SPACE);
      const [table, query] =
        codePoints.length < 3
          ? ['message_short_grams', spell(...codePoints)]
          : ['message_trigrams', `"${text.replaceAll('"', '""')}"`];
      return sql<{ rowid: number }>(
        `SELECT rowid FROM ${table} WHERE ${table} MATCH ? ORDER BY rowid DESC LIMIT ? OFFSET ?`,
      )
        .all(query, limit, offset)
        .map(({ rowid }) => rowid);
    },
  };
}

/** The part of the row's text around the first hit. */
export function previewAround(row: MessageRow, keyword: string): string {
  const text = visibleText(row);
  const start = Math.max(0, fold(text).indexOf(fold(normalize(keyword))) - PREVIEW_LEAD);
  const end = start + PREVIEW_LENGTH + keyword.length;
  // A cut may fall inside a surrogate pair.
  const excerpt = text.slice(start, end).replace(/\p{Surrogate}/gu, '');
  return `${start > 0 ? '…' : ''}${excerpt}${end < text.length ? '…' : ''}`;
}

function visibleText(row: MessageRow): string {
  return normalize(textOf(row).replace(MARKERS, ' '));
}

/**
 * A phrase is found across line breaks; NUL would end an FTS5 query early. File names of a Mac hold "ü" and "합" in
 * pieces, and keyboards give them whole.
 */
function normalize(text: string): string {
  return text
    .normalize('NFC')
    .replace(/[\s\0]{2,}|[^\S ]|\0/g, ' ')
    .trim();
}

/** Lower case that keeps every position, and does not depend on where in a word a letter stands. */
function fold(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase().replaceAll('ς', 'σ');
}

/** Every character and pair of neighbours, each once, spelled so that the plain tokenizer takes it as one word. */
function listShortGrams(text: string): string {
  // Long texts repeat few grams, so each is spelled only when it is first met.
  const followers = new Map<number, Set<number>>();
  const grams: string[] = [];
  let previous = SPACE;
  for (let index = 0; index < text.length; index += previous > 0xffff ? 2 : 1) {
    const current = text.codePointAt(index) ?? SPACE;
    if (current !== SPACE) {
      if (!followers.has(current)) {
        followers.set(current, new Set());
        grams.push(spell(current));
      }
      const known = followers.get(previous);
      if (known && !known.has(current)) {
        known.add(current);
        grams.push(spell(previous, current));
      }
    }
    previous = current;
  }
  return grams.join(' ');
}

function spell(...codePoints: number[]): string {
  return codePoints.map((codePoint) => codePoint.toString(16)).join('x');
}
