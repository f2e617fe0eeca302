/**
 * A row counts in one direction: if A has B as its peer, B needs a row of its own to have A.
 * Deleting either conversation removes the row.
 */
export const peersStep = `
-- The conversations that an agent may send messages to: those its user has mentioned, and those that have written to it.
CREATE TABLE conversation_peers (
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  peer_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  PRIMARY KEY (conversation_id, peer_id)
) STRICT;
`;
