import type { Database } from '../../base/database/database.ts';

interface UserRow {
  id: string;
  username: string;
  password_hash: string | null;
  is_password_generated: number;
}

export interface LoginRow {
  token_hash: string;
  origin: string | null;
  is_remembered: number;
  expires_at: number;
}

export function createUserStore({ sql }: Database) {
  return {
    /** The person at this desktop; the schema creates them. */
    getOwner(): UserRow {
      const row = sql<UserRow>('SELECT * FROM users ORDER BY rowid LIMIT 1').get();
      if (!row) throw new Error('The database holds no user');
      return row;
    },
    setUsername(id: string, username: string): void {
      sql('UPDATE users SET username = ? WHERE id = ?').run(username, id);
    },
    setPassword(id: string, hash: string, isGenerated: boolean): void {
      sql('UPDATE users SET password_hash = ?, is_password_generated = ? WHERE id = ?').run(
        hash,
        Number(isGenerated),
        id,
      );
    },
  };
}

export function createLoginStore({ sql }: Database) {
  return {
    find: (tokenHash: string, now: number) =>
      sql<LoginRow>('SELECT * FROM logins WHERE token_hash = ? AND expires_at > ?').get(tokenHash, now),
    put(row: LoginRow): void {
      sql('INSERT OR REPLACE INTO logins VALUES (:token_hash, :origin, :is_remembered, :expires_at)').run({ ...row });
    },
    remove: (tokenHash: string) => void sql('DELETE FROM logins WHERE token_hash = ?').run(tokenHash),
    removeExpired: (now: number) => void sql('DELETE FROM logins WHERE expires_at <= ?').run(now),
    removeAll: () => void sql('DELETE FROM logins').run(),
  };
}
