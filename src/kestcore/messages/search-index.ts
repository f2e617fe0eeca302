import type { Database } from '../database/database.ts';
import { type MessageRow, textOf } from './row.ts';

const MARKERS = /\[\[\/?KEST_[A-Z_]+\]\]/g;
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
      const characters = [...text];
      const [table, query] =
        characters.length < 3
          ? ['message_short_grams', characters.map(spell).join('x')]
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

/** A phrase is found across line breaks; NUL would end an FTS5 query early. */
function normalize(text: string): string {
  return text.replace(/[\s\0]+/g, ' ').trim();
}

/** Lower case that keeps every position, and does not depend on where in a word a letter stands. */
function fold(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase().replaceAll('ς', 'σ');
}

/** Every character and pair of neighbours, each once, spelled so that the plain tokenizer takes it as one word. */
function listShortGrams(text: string): string {
  const grams = new Set<string>();
  let previous = '';
  for (const character of text) {
    const current = character === ' ' ? '' : spell(character);
    if (current) grams.add(current);
    if (current && previous) grams.add(`${previous}x${current}`);
    previous = current;
  }
  return [...grams].join(' ');
}

function spell(character: string): string {
  return (character.codePointAt(0) ?? 0).toString(16);
}
