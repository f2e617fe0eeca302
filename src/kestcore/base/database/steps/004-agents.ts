// A known agent gets its row when there is first something to keep about it.
export const agentsStep = `
  CREATE TABLE agents (
    seq INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    record TEXT NOT NULL
  ) STRICT;
`;
