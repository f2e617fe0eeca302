/*
 * Stores settings as JSON values under a scope and a key, so the same key can exist in both
 * scopes. A key that is not set reads as undefined.
 */
import type { Database } from '../../base/database/database.ts';

export type SettingsScope = 'system' | 'client';
export function createSettingsStore({ sql, transaction }: Database) {
  return {
    read(scope: SettingsScope, key: string): unknown {
      const row = sql<{ value_json: string }>('SELECT value_json FROM settings WHERE scope = ? AND key = ?').get(
        scope,
        key,
      );
      return row && JSON.parse(row.value_json);
    },

    readAll(scope: SettingsScope): Record<string, unknown> {
      const rows = sql<{ key: string; value_json: string }>('SELECT key, value_json FROM settings WHERE scope = ?');
      return Object.fromEntries(rows.all(scope).map((row) => [row.key, JSON.parse(row.value_json)]));
    },

    /** A null value removes its key. */
    write(scope: SettingsScope, changes: Record<string, unknown>): void {
      // One transaction covers the whole set of changes: if one fails, none is kept, and twin
      // settings cannot drift apart halfway.
      transaction(() => {
        for (const [key, value] of Object.entries(changes)) {
          if (value === null) sql('DELETE FROM settings WHERE scope = ? AND key = ?').run(scope, key);
          else sql('REPLACE INTO settings VALUES (?, ?, ?)').run(scope, key, JSON.stringify(value));
        }
      });
    },
  };
}
