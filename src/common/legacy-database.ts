/** The database of former versions lies in the data folder. The host upgrades it, and the backend then reads it. */
export const LEGACY_DATABASE_FILE = 'kestui.db';

/** As SQLite's `user_version`. The backend reads no file that is older. */
export const CURRENT_DB_VERSION = 26;
