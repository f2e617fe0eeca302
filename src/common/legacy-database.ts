/** The database of former versions lies in the data folder. The host upgrades it, and the backend then reads it. */
export const LEGACY_DATABASE_FILE = 'kestui.db';

/** The schema's version, as SQLite's `user_version` has it. The backend reads no file that is older. */
export const CURRENT_DB_VERSION = 26;
