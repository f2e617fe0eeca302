/*
 * Stores skill imports in a database table as JSON text and lists them by rising position; each
 * insert also trims the old rows.
 */
import type { SkillImportRecord } from '../../../common/records/skill.ts';
import type { Database } from '../../base/database/database.ts';

const KEPT_RECORDS = 1_000;

export function createImportHistory({ sql }: Database) {
  return {
    list(): SkillImportRecord[] {
      const rows = sql<{ record: string }>('SELECT record FROM skill_imports ORDER BY position').all();
      return rows.map(({ record }) => JSON.parse(record));
    },
    add(record: SkillImportRecord): void {
      const { lastInsertRowid } = sql('INSERT INTO skill_imports (record) VALUES (?)').run(JSON.stringify(record));
      // After an insert at position 1500, rows up to 500 go.
      sql('DELETE FROM skill_imports WHERE position <= ?').run(Number(lastInsertRowid) - KEPT_RECORDS);
    },
  };
}
