// The one user has no password until somebody switches the browser edition on.
export const authStep = `
  CREATE TABLE users (
    id TEXT PRIMARY KEY,
    username TEXT NOT NULL UNIQUE,
    password_hash TEXT
  ) STRICT;
  INSERT INTO users (id, username) VALUES ('local', 'admin');
`;
