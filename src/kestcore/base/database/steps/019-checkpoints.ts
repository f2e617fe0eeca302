/**
 * Holds at most one checkpoint for each conversation, so a later pause must replace an earlier
 * row.
 */
export const checkpointsStep = `
-- Where a conversation's last turn paused because its budget was spent. The next turn takes the row away.
CREATE TABLE task_checkpoints (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE,
  record TEXT NOT NULL
) STRICT;
`;
