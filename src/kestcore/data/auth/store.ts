import type { Database } from '../../base/database/database.ts';

interface UserRow {
  id: string;
  username: string;
  password_hash: string | null;
}

export function createUserStore({ sql }: Database) {
  return {
    /** The person at this desktop; the schema creates them. */
    getOwner(): UserRow {
      const row = sql<UserRow>('SELECT id, username, password_hash FROM users ORDER BY rowid LIMIT 1').get();
      if (!row) throw new Error('The database holds no user');
      return row;
    },
  };
}
