/**
 * A run reaches from "first_seq" to "last_seq" and is keyed by its end.
 */
export const searchBacklogStep = `
-- Runs of messages that were copied and are not in the search index yet.
CREATE TABLE search_backlog (
  last_seq INTEGER PRIMARY KEY,
  first_seq INTEGER NOT NULL
) STRICT;
`;
