/**
 * Stores projects, conversations and their messages, with a search index that must be kept in
 * step. Deleting a conversation takes its launch, messages, pieces and artifacts along, while a
 * project cannot go as long as a conversation refers to it; both need SQLite's foreign keys
 * switched on. The two search tables keep no text and no trigger fills them, so whoever writes or
 * changes a text message must index it under its "seq"; only deletion, cascades included, is
 * handled by the trigger. AUTOINCREMENT never gives a "seq" twice. Index entries end in the rowid,
 * so "messages_in_order" yields a conversation's messages by "seq" without sorting.
 */
export const conversationsStep = `
CREATE TABLE projects (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  is_temporary INTEGER NOT NULL
) STRICT;

CREATE TABLE project_folders (
  pe_id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
  path TEXT NOT NULL,
  role TEXT NOT NULL
) STRICT;
CREATE INDEX project_folders_by_project ON project_folders (project_id);
CREATE UNIQUE INDEX project_workspaces ON project_folders (path) WHERE role = 'workspace';

-- "record" is the JSON that windows get, so that a list of thousands needs no decoding.
-- The columns before it repeat what queries filter and sort by.
CREATE TABLE conversations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects,
  modified_at INTEGER NOT NULL,
  archived_at INTEGER,
  sidebar_scope TEXT NOT NULL,
  folded_name TEXT NOT NULL,
  is_mentionable INTEGER NOT NULL,
  is_name_protected INTEGER NOT NULL,
  record TEXT NOT NULL
) STRICT;
CREATE INDEX conversations_by_time ON conversations (modified_at, id) WHERE archived_at IS NULL;
CREATE INDEX conversations_by_scope ON conversations (sidebar_scope, modified_at, id, archived_at);
CREATE INDEX conversations_by_project ON conversations (project_id);

CREATE TABLE conversation_launches (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE,
  launch TEXT NOT NULL
) STRICT;

-- "compact_content" stands before "content" so that a compact page never reads past a huge tool output.
CREATE TABLE messages (
  seq INTEGER PRIMARY KEY AUTOINCREMENT,
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  id TEXT NOT NULL,
  msg_id TEXT NOT NULL,
  type TEXT NOT NULL,
  position TEXT,
  status TEXT,
  hidden INTEGER NOT NULL,
  backend_turn_id TEXT,
  created_at INTEGER NOT NULL,
  compact_content TEXT,
  content TEXT NOT NULL,
  UNIQUE (conversation_id, id)
) STRICT;
CREATE INDEX messages_in_order ON messages (conversation_id);
CREATE INDEX messages_by_type ON messages (conversation_id, type);

-- What was appended to rows that still grow. Pieces are JSON texts: one may end in half a surrogate pair.
CREATE TABLE message_pieces (
  id INTEGER PRIMARY KEY,
  seq INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
  piece TEXT NOT NULL
) STRICT;
CREATE INDEX message_pieces_by_message ON message_pieces (seq);

-- Both indexes are keyed by "seq". Trigrams cannot find one or two characters; the second one lists those.
CREATE VIRTUAL TABLE message_trigrams USING fts5 (
  text, content = '', contentless_delete = 1, tokenize = 'trigram case_sensitive 1'
);
CREATE VIRTUAL TABLE message_short_grams USING fts5 (
  grams, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'
);
CREATE TRIGGER messages_unindex AFTER DELETE ON messages WHEN old.type = 'text' BEGIN
  DELETE FROM message_trigrams WHERE rowid = old.seq;
  DELETE FROM message_short_grams WHERE rowid = old.seq;
END;

CREATE TABLE artifacts (
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  record TEXT NOT NULL,
  PRIMARY KEY (conversation_id, id)
) STRICT;

-- A version keeps its bytes here, so it outlives the file that it was made from and goes with its conversation.
CREATE TABLE artifact_contents (
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  version_id TEXT NOT NULL,
  bytes BLOB NOT NULL,
  PRIMARY KEY (conversation_id, version_id)
) STRICT;
`;
