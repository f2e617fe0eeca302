/**
 * Stores what is kept about assistants outside the program: their rows, their rules for each
 * locale and the bytes of avatars. "assistant_rules" names its assistant without a foreign key, so
 * rules can exist for an assistant that has no row, and deleting a row leaves its rules behind.
 */
export const assistantsStep = `
-- Only the user's own assistants have a "definition" here; built-in and generated ones get theirs from the
-- program, so that a release can improve them. What the user edited lies over it in "changes".
CREATE TABLE assistants (
  id TEXT PRIMARY KEY,
  definition TEXT,
  changes TEXT NOT NULL,
  preferences TEXT NOT NULL
) STRICT;

-- The locale '' stands for every locale.
CREATE TABLE assistant_rules (
  assistant_id TEXT NOT NULL,
  locale TEXT NOT NULL,
  content TEXT NOT NULL,
  PRIMARY KEY (assistant_id, locale)
) STRICT;

CREATE TABLE assistant_avatars (
  name TEXT PRIMARY KEY,
  bytes BLOB NOT NULL
) STRICT;
`;
