/**
 * Keeps MCP servers as records; no two can share a name.
 */
export const toolsStep = `
CREATE TABLE mcp_servers (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL UNIQUE,
  record TEXT NOT NULL
) STRICT;
`;
