/*
 * Keeps undelivered letters in the database, so they survive a restart. Reading the next one does
 * not take it out; the post removes it once its delivery is settled.
 */
import type { Database } from '../../base/database/database.ts';

interface Letter {
  from_id: string;
  to_id: string;
  text: string;
}

/** The letters that wait for a busy conversation. */
export function createLetterStore({ sql }: Database) {
  return {
    add: ({ from_id, to_id, text }: Letter) =>
      void sql('INSERT INTO waiting_letters (from_id, to_id, text) VALUES (?, ?, ?)').run(from_id, to_id, text),
    findNext: (toId: string) =>
      sql<Letter & { id: number }>('SELECT * FROM waiting_letters WHERE to_id = ? ORDER BY id LIMIT 1').get(toId),
    listReceivers: () =>
      sql<{ to_id: string }>('SELECT DISTINCT to_id FROM waiting_letters')
        .all()
        .map(({ to_id }) => to_id),
    remove: (id: number) => void sql('DELETE FROM waiting_letters WHERE id = ?').run(id),
    // Drops the letters that the conversation wrote as well as those meant for it.
    removeOf: (conversationId: string) =>
      void sql('DELETE FROM waiting_letters WHERE ? IN (from_id, to_id)').run(conversationId),
    clear: () => void sql('DELETE FROM waiting_letters').run(),
  };
}
