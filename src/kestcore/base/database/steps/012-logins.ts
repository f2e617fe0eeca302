/**
 * Keeps sign-ins under a hash of their token, so the token itself is not stored here.
 */
export const loginsStep = `
  ALTER TABLE users ADD COLUMN is_password_generated INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE logins (
    token_hash TEXT PRIMARY KEY,
    origin TEXT,
    is_remembered INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
`;
