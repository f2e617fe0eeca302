/**
 * The check on "id" allows a single row, so progress is overwritten in place.
 */
export const legacyImportStep = `
-- How far the import from a former version's database has come. It is written with each batch of rows.
CREATE TABLE legacy_import (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  progress TEXT NOT NULL
) STRICT;
`;
