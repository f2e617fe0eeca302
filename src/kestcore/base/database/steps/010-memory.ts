/**
 * Stores memories beside a word index. No trigger links the two, so whoever adds, changes or
 * deletes a memory must do the same in "memory_words" under its "seq".
 */
export const memoryStep = `
CREATE TABLE memories (
  seq INTEGER PRIMARY KEY AUTOINCREMENT,
  id TEXT NOT NULL UNIQUE,
  category TEXT NOT NULL,
  content TEXT NOT NULL,
  is_archived INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL
) STRICT;

-- Keyed by "seq". It is given words, since its tokenizer cannot split a language that has no blanks.
CREATE VIRTUAL TABLE memory_words USING fts5 (
  words, content = '', contentless_delete = 1, tokenize = 'porter unicode61'
);
`;
