/**
 * Marks a conversation by the mere presence of a row; deleting the conversation removes the mark.
 */
export const unfinishedForksStep = `
-- Forks whose rows are still being copied.
CREATE TABLE unfinished_forks (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE
) STRICT;
`;
