/*
 * Keeps assistants, their rules per locale and their pictures in SQL tables, through the `sql` and
 * `transaction` of the database passed in. Definition, changes and preferences travel as JSON
 * text: `save` writes them and `list` parses them back. Rules lie in a table of their own, so
 * removing an assistant has to clear both.
 */
import type { AssistantPreferences } from '../../../common/records/assistant.ts';
import type { Database } from '../../base/database/database.ts';
import type { Changes, Definition } from './definition.ts';

export interface StoredAssistant {
  id: string;
  /** Only the user's own assistants have one. */
  definition?: Definition;
  changes: Changes;
  preferences: AssistantPreferences;
}

/**
 * Stored in the locale column like any other locale, so `=` and `IN` can match it, which they
 * could not do with NULL.
 */
const EVERY_LOCALE = '';

export type AssistantStore = ReturnType<typeof createAssistantStore>;

export function createAssistantStore({ sql, transaction }: Database) {
  function removeRules(id: string): void {
    sql('DELETE FROM assistant_rules WHERE assistant_id = ?').run(id);
  }

  return {
    list: (): StoredAssistant[] =>
      sql<{ id: string; definition: string | null; changes: string; preferences: string }>('SELECT * FROM assistants')
        .all()
        .map(({ id, definition, changes, preferences }) => ({
          id,
          definition: definition === null ? undefined : JSON.parse(definition),
          changes: JSON.parse(changes),
          preferences: JSON.parse(preferences),
        })),

    save({ id, definition, changes, preferences }: StoredAssistant): void {
      // Replaces the whole row, so callers must pass every part and not just what changed. The
      // values are bound by position and must follow the column order of the table.
      sql('REPLACE INTO assistants VALUES (?, ?, ?, ?)').run(
        id,
        definition ? JSON.stringify(definition) : null,
        JSON.stringify(changes),
        JSON.stringify(preferences),
      );
    },

    remove(id: string): void {
      // Both deletes happen or neither does, so no rules stay behind without their assistant.
      transaction(() => {
        sql('DELETE FROM assistants WHERE id = ?').run(id);
        removeRules(id);
      });
    },

    /** The rules of this locale, else those for every locale, else the ones written last. Those alone without a locale. */
    readRules: (id: string, locale?: string) =>
      sql<{ content: string }>(
        'SELECT content FROM assistant_rules WHERE assistant_id = ? ORDER BY locale = ? DESC, locale = ? DESC, rowid DESC',
      ).get(id, locale ?? null, locale === undefined ? null : EVERY_LOCALE)?.content,

    readRulesOfLocale: (id: string, locale = EVERY_LOCALE) =>
      sql<{ content: string }>('SELECT content FROM assistant_rules WHERE assistant_id = ? AND locale IN (?, ?)').get(
        id,
        locale,
        EVERY_LOCALE,
      )?.content,

    writeRules(id: string, content: string, locale = EVERY_LOCALE): void {
      transaction(() => {
        // Rules for every locale replace those of each single locale, which `readRules` would
        // otherwise still prefer. Rules for one locale leave the others alone.
        if (locale === EVERY_LOCALE) removeRules(id);
        sql('REPLACE INTO assistant_rules VALUES (?, ?, ?)').run(id, locale, content);
      });
    },

    removeRules,

    readAvatar: (name: string) =>
      sql<{ bytes: Uint8Array }>('SELECT bytes FROM assistant_avatars WHERE name = ?').get(name)?.bytes,

    addAvatar(name: string, bytes: Uint8Array): void {
      // The first bytes stored under a name stay; adding the name again changes nothing.
      sql('INSERT OR IGNORE INTO assistant_avatars VALUES (?, ?)').run(name, bytes);
    },

    /** Copied assistants and former chats show the same picture, so it goes only when nobody does. */
    removeUnusedAvatars(): void {
      // A picture counts as used when its name occurs anywhere in the text: 'a.png' is found in
      // '/avatars/a.png' at position 10. A changed avatar hides the one of the definition.
      sql(
        `DELETE FROM assistant_avatars WHERE NOT EXISTS (
           SELECT 1 FROM assistants WHERE instr(coalesce(changes ->> 'avatar', definition ->> 'avatar'), name) > 0
         ) AND NOT EXISTS (SELECT 1 FROM conversations WHERE instr(record, name) > 0)`,
      ).run();
    },
  };
}
