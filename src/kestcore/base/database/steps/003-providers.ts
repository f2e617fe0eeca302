// "record" holds masks where "sealed_secrets" holds the keys, so listing providers decrypts nothing.
export const providersStep = `
  CREATE TABLE providers (
    seq INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    record TEXT NOT NULL,
    sealed_secrets TEXT NOT NULL
  ) STRICT;
`;
