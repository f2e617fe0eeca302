/**
 * Keeps what is known of an agent's session for each conversation, and all of it goes with the
 * conversation. The session, the open turn and the usage are keyed by the conversation alone, so a
 * second open turn cannot stand beside the first; fork points are kept for each turn.
 */
export const sessionsStep = `
-- The agent's own session behind a conversation, from its first prompt on.
CREATE TABLE agent_sessions (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE,
  session_id TEXT NOT NULL,
  is_briefed INTEGER NOT NULL
) STRICT;

-- A row that is still here at start-up belongs to a turn that a crash cut off.
CREATE TABLE open_turns (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE,
  turn_id TEXT NOT NULL
) STRICT;

-- The agent's name for the end of a turn, at which it can fork its session.
CREATE TABLE fork_points (
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  turn_id TEXT NOT NULL,
  cursor_id TEXT NOT NULL,
  PRIMARY KEY (conversation_id, turn_id)
) STRICT;

CREATE TABLE context_usage (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations ON DELETE CASCADE,
  usage TEXT NOT NULL
) STRICT;
`;
