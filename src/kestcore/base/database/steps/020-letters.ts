/**
 * Queues letters between conversations. AUTOINCREMENT never gives an id twice, so the order holds
 * even after delivered rows are deleted. Deleting either conversation drops the letters between
 * them.
 */
export const lettersStep = `
-- What one conversation's agent has written to another one that was busy. Delivered in the order of the ids.
CREATE TABLE waiting_letters (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  from_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  to_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  text TEXT NOT NULL
) STRICT;
`;
