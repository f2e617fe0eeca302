/**
 * Keeps skill imports by a unique position, and one sealed grant for each address.
 */
export const skillsStep = `
CREATE TABLE skill_imports (
  position INTEGER PRIMARY KEY,
  record TEXT NOT NULL
) STRICT;

CREATE TABLE mcp_grants (
  address TEXT PRIMARY KEY,
  sealed TEXT NOT NULL
) STRICT;
`;
