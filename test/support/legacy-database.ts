import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { mock } from 'node:test';
import { LEGACY_DATABASE_FILE } from '../../src/common/legacy-database.ts';
import { getColumns, openSqliteDriver } from '../../src/main/services/former/driver.ts';
import { runMigrations } from '../../src/main/services/former/runner.ts';

export const OLD_TIME = 1_700_000_000_000;

export type LegacyFile = ReturnType<typeof createLegacyDatabase>;

/** The database that a former version of this schema version would have left in a data folder, with one user "u". */
export function createLegacyDatabase(dataDir: string, version: number) {
  mkdirSync(dataDir, { recursive: true });
  const path = join(dataDir, LEGACY_DATABASE_FILE);
  const db = openSqliteDriver(path);
  const silence = mock.method(console, 'info', () => {});
  runMigrations(db, 0, version);
  silence.mock.restore();

  /** Records and lists are stored as JSON. What this version has no table or column for is left out. */
  function add(table: string, fields: Record<string, string | number | object | null>): void {
    const columns = getColumns(db, table);
    const row = Object.entries({ created_at: OLD_TIME, updated_at: OLD_TIME, ...fields }).filter(([name]) =>
      columns?.has(name),
    );
    if (!columns) return;
    const values = row.map(([, value]) => (typeof value === 'object' && value ? JSON.stringify(value) : value));
    db.prepare(`INSERT INTO ${table} (${row.map(([name]) => name)}) VALUES (${row.map(() => '?')})`).run(...values);
  }

  function addChat(id: string, fields: Parameters<typeof add>[1], texts: readonly string[] = []): void {
    add('conversations', { id, user_id: 'u', name: id, type: 'acp', extra: {}, ...fields });
    for (const [index, content] of texts.entries()) {
      const position = index % 2 ? 'left' : 'right';
      add('messages', {
        id: `${id}-${index}`,
        conversation_id: id,
        type: 'text',
        content: { content },
        position,
        created_at: OLD_TIME + Math.floor(index / 3),
      });
    }
  }

  add('users', { id: 'u', username: 'admin', password_hash: '' });
  return { ...db, path, add, addChat };
}
