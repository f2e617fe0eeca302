/*
 * Keeps the scheduled tasks in SQLite, one row of `cron_jobs` each, with the whole job as JSON in
 * `record`. `save` also copies the conversation, the next time and the last status into columns of
 * their own, by which the queries filter and sort; what callers get back comes from the JSON. The
 * skill and its flag are in the same row but outside the JSON, so they have their own methods.
 */
import type { CronJob } from '../../../common/records/cron.ts';
import type { Database } from '../../base/database/database.ts';

export type ScheduleStore = ReturnType<typeof createScheduleStore>;

export function createScheduleStore({ sql }: Database) {
  // `condition` becomes part of the SQL, so it must be fixed text; values go through the
  // placeholders.
  const select = (condition: string, ...values: (string | number)[]): CronJob[] =>
    sql<{ record: string }>(`SELECT record FROM cron_jobs ${condition}`)
      .all(...values)
      .map(({ record }) => JSON.parse(record));

  return {
    list: (conversationId?: string) =>
      conversationId === undefined
        ? select('ORDER BY rowid')
        : select('WHERE conversation_id = ? ORDER BY rowid', conversationId),
    find: (id: string) => select('WHERE id = ?', id)[0],
    // A task without a next time has NULL here, which no comparison matches, so it is never due.
    listDue: (nowMs: number) => select('WHERE next_run_at <= ? ORDER BY next_run_at', nowMs),
    listRunning: () => select("WHERE last_status = 'running'"),

    findNextTime: () =>
      sql<{ time: number }>('SELECT next_run_at AS time FROM cron_jobs WHERE time IS NOT NULL ORDER BY 1 LIMIT 1').get()
        ?.time,

    save(job: CronJob): void {
      const { id, metadata, state } = job;
      // An update in place leaves the columns that are not named here, such as `skill`, as they
      // were. Replacing the row would lose them.
      sql(
        `INSERT INTO cron_jobs (id, conversation_id, next_run_at, last_status, record) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET conversation_id = excluded.conversation_id, next_run_at = excluded.next_run_at,
           last_status = excluded.last_status, record = excluded.record`,
      ).run(
        id,
        metadata.conversation_id ?? '',
        state.next_run_at_ms ?? null,
        state.last_status ?? null,
        JSON.stringify(job),
      );
    },

    remove: (id: string) => void sql('DELETE FROM cron_jobs WHERE id = ?').run(id),

    readSkill(id: string): { skill?: string; wasSuggested: boolean } {
      const row = sql<{ skill: string | null; was_skill_suggested: number }>(
        'SELECT skill, was_skill_suggested FROM cron_jobs WHERE id = ?',
      ).get(id);
      return { skill: row?.skill ?? undefined, wasSuggested: row?.was_skill_suggested === 1 };
    },

    // Clearing the flag along with the skill means that a task whose skill is taken away is
    // invited to suggest one again.
    writeSkill(id: string, skill: string | undefined): void {
      sql('UPDATE cron_jobs SET skill = ?, was_skill_suggested = 0 WHERE id = ?').run(skill ?? null, id);
    },

    noteSuggestion: (id: string) => void sql('UPDATE cron_jobs SET was_skill_suggested = 1 WHERE id = ?').run(id),

    // When the row exists already, only the time moves on; `is_own` stays as it was first noted.
    noteRun(id: string, conversationId: string, isOwn: boolean, timeMs: number): void {
      sql(
        'INSERT INTO cron_conversations VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET last_run_at = excluded.last_run_at',
      ).run(id, conversationId, Number(isOwn), timeMs);
    },

    /** The last used one first. */
    listConversations: (id: string) =>
      sql<{ conversation_id: string; is_own: number }>(
        'SELECT conversation_id, is_own FROM cron_conversations WHERE job_id = ? ORDER BY last_run_at DESC, rowid DESC',
      )
        .all(id)
        .map(({ conversation_id, is_own }) => ({ id: conversation_id, isOwn: is_own === 1 })),
  };
}
