/*
 * Copies the old database in short transactions, giving other work a turn between them. A Progress
 * value is the cursor: the table, the last rowid taken and, within a conversation, the place in
 * its history. advance moves it one step, and take stores one row through its table's importer.
 * The cursor is saved in the transaction of the rows it covers, so the next start goes on from
 * there.
 */
import { setImmediate as yieldToCallers } from 'node:timers/promises';
import { ZodError } from 'zod';
import { CURRENT_DB_VERSION } from '../../../common/legacy-database.ts';
import { isConstraintFailure, openForReading } from '../../base/database/open.ts';
import { createChannelImport } from './channels.ts';
import { createConversationImport } from './conversations.ts';
import { UnusableRowError } from './fields.ts';
import { createFormerStore } from './former-store.ts';
import type { LegacyParts } from './parts.ts';
import { createScheduleImport } from './schedules.ts';
import { createLegacyStore, type Progress } from './store.ts';
import { createTeamImport } from './teams.ts';

/** No call waits much longer than this for a batch. */
const BATCH_MS = 25;
const MESSAGES_AT_ONCE = 50;
const ANNOUNCE_EVERY_MS = 1_000;

/** Each batch is stored with the progress, so a kill loses nothing and doubles nothing. Resolves to whether all is done. */
export async function importLegacyDatabase(parts: LegacyParts, path: string, signal: AbortSignal): Promise<boolean> {
  if (signal.aborted) return false;
  const { database } = parts;
  using stack = new DisposableStack();
  // The stack closes the old file on every way out, by return or by throw.
  const former = createFormerStore(stack.adopt(openForReading(path), (file) => file.close()));
  if (former.readVersion() < CURRENT_DB_VERSION) {
    console.warn('[legacy] The old database has not been upgraded, and is left alone');
    return false;
  }

  const store = createLegacyStore(database);
  const conversations = createConversationImport(parts);
  const teams = createTeamImport(parts);
  const channels = createChannelImport(parts);
  /** Each after those that it refers to. Logins, pairing codes and remote agents have no place here. */
  const importers = new Map<string, (row: unknown) => unknown>([
    ['conversations', conversations.beginConversation],
    ['acp_session', conversations.addSession],
    ['teams', teams.addTeam],
    ['mailbox', teams.addMail],
    ['team_tasks', teams.addTask],
    ['cron_jobs', createScheduleImport(parts)],
    ['assistant_plugins', channels.addPlugin],
    ['assistant_users', channels.addUser],
    ['assistant_sessions', channels.addSession],
  ]);
  // A Map keeps the order of insertion, so the list above is also the order of work.
  const tables = [...importers.keys()];
  let lastId = '';

  /** A bad row is skipped; a failing disk is not, and ends the import for this start. */
  function take(table: string, rowid: number, add = importers.get(table)): unknown {
    let row: Record<string, unknown> | undefined;
    try {
      row = former.readRow(table, rowid);
      // The row has a transaction of its own inside the batch's, so that a failure after its first
      // write is not left half stored.
      return database.transaction(() => add?.(row));
    } catch (error) {
      const reason = describeBadRow(error);
      if (!reason) throw error;
      console.warn(`[legacy] Skipped ${table} ${row?.id ?? `#${rowid}`}: ${reason}`);
      return undefined;
    }
  }

  function advance({ table, rowid, history }: Progress): Progress {
    if (table === null) return { table, rowid };
    if (history) {
      const places = former.listMessagePlaces(history, MESSAGES_AT_ONCE);
      for (const place of places) take('messages', place.rowid, conversations.addMessage);
      // Only a full page has an entry at index 49. With 120 messages the pages hold 50, 50 and 20,
      // and the third ends the history; with exactly 100, an empty third page does.
      const last = places[MESSAGES_AT_ONCE - 1];
      if (last) return { table, rowid, history: { id: history.id, ...last } };
      conversations.finishConversation(history.id);
      lastId = history.id;
      return { table, rowid };
    }
    const next = former.findNextRowid(table, rowid);
    // Past the last table the lookup gives undefined, and the null made of it marks the end.
    if (next === undefined) return { table: tables[tables.indexOf(table) + 1] ?? null, rowid: 0 };
    const id = take(table, next);
    // A string is the id of a conversation just begun, whose messages come before the next row. A
    // skipped conversation gives undefined, so its messages are passed over too. The start lies
    // below any usual time, even a negative one.
    return {
      table,
      rowid: next,
      history: typeof id === 'string' ? { id, createdAt: Number.MIN_SAFE_INTEGER, rowid: 0 } : undefined,
    };
  }

  let progress = store.readProgress() ?? { table: 'conversations', rowid: 0 };
  let announcedAt = 0;
  while (progress.table !== null) {
    const deadline = performance.now() + BATCH_MS;
    // The time is checked after a step, so even a slow batch moves the cursor at least once.
    database.transaction(() => {
      do progress = advance(progress);
      while (progress.table !== null && performance.now() < deadline);
      store.saveProgress(progress);
    });
    // Both values are deadlines, so their difference is the time between two batches. The end is
    // announced regardless.
    if (progress.table === null || deadline - announcedAt > ANNOUNCE_EVERY_MS) {
      announcedAt = deadline;
      parts.broadcast('conversation.listChanged', { conversation_id: lastId, action: 'created' });
    }
    await yieldToCallers();
    // The batch is already stored here. If it was the last, the next start finds a null table and
    // returns true at once.
    if (signal.aborted) return false;
  }
  console.info('[legacy] The old database has been imported');
  return true;
}

/** Names fields and never their values, which may be tokens. */
function describeBadRow(error: unknown): string | undefined {
  // A nested field is named by its path, such as extra.workspace; a fault in the row as a whole
  // has an empty path and reads "a value".
  if (error instanceof ZodError)
    return `cannot read ${error.issues.map(({ path }) => path.join('.') || 'a value').join(', ')}`;
  if (error instanceof UnusableRowError) return error.message;
  return isConstraintFailure(error) ? 'it refers to something that is gone, or stands twice' : undefined;
}
