/**
 * Keeps settings as JSON text, one value for each key within a scope.
 */
export const settingsStep = `
  CREATE TABLE settings (
    scope TEXT NOT NULL CHECK (scope IN ('system', 'client')),
    key TEXT NOT NULL,
    value_json TEXT NOT NULL,
    PRIMARY KEY (scope, key)
  ) STRICT;
`;
