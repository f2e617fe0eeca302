/*
 * Keeps teams, their slots and their activity in SQL tables, without a cache, so each call reads
 * or writes the database at once. Mail and tasks share `team_activity` as JSON text and are told
 * apart by `kind`; the run of a team and the queue of a slot are JSON in columns of their own
 * rows. Descriptive fields and working state of a row are saved by separate methods, so that
 * saving one leaves the other alone. `save` therefore comes before `saveRun`, and `saveSlot`
 * before `saveWork`, which only update rows that exist.
 */
import type { TeamActivityItem, TeamMailboxMessage, TeamTask } from '../../../common/records/team.ts';
import type { Database } from '../../base/database/database.ts';

/**
 * `archived_at` is null as long as the team is in use; the lists filter on that, not on a separate
 * flag.
 */
export interface StoredTeam {
  id: string;
  user_id: string;
  name: string;
  workspace: string;
  session_mode: string | null;
  created_at: number;
  updated_at: number;
  archived_at: number | null;
}

/**
 * After the first save only `name` can change; see `saveSlot`.
 */
export interface StoredSlot {
  slot_id: string;
  team_id: string;
  conversation_id: string;
  role: 'lead' | 'teammate';
  name: string;
}

/** A message that waits for a member. "resume" is no mail: it tells a member that its turn was cut off. */
export interface QueueEntry {
  mailId: string;
  /** A "report" is what a teammate tells the leader; what members get of each other is an order. */
  kind: 'urgent' | 'resume' | 'user' | 'member' | 'report';
  /** The user stopped the member while this waited. An order goes on only at the user's word, a report with any mail. */
  isHeld?: true;
}

/** Who stopped a member: the user, or the bound on turns without the user. */
export type PauseCause = 'user' | 'limit';

/**
 * The working state of one slot, whose `slot_id` is the `id` here. It lives in the same row as the
 * `StoredSlot`.
 */
export interface StoredWork {
  id: string;
  queue: readonly QueueEntry[];
  pause?: PauseCause;
  isWorking: boolean;
}

export interface StoredRun {
  id: string;
  status: 'accepted' | 'running' | 'cancelling';
  /** Turns since the user last wrote. */
  automaticTurns: number;
  /** Why it may end with work undone. */
  cut?: 'stop' | 'round_limit';
}

/**
 * The two cursor fields form one position, because several records can share a time and then only
 * the id orders them.
 */
export interface ActivityQuery {
  limit: number;
  direction: 'asc' | 'desc';
  kind: 'all' | 'message' | 'task';
  cursor_ts?: number;
  cursor_id?: string;
}

/** The causes of a pause, as `is_paused` numbers them. */
const PAUSES: readonly (PauseCause | undefined)[] = [undefined, 'user', 'limit'];

/**
 * Leaves out the `run` column, which `findRun` reads by itself. `SLOTS` likewise leaves out the
 * queue and its flags, which belong to `listWork`.
 */
const TEAMS = 'SELECT id, user_id, name, workspace, session_mode, created_at, updated_at, archived_at FROM teams';
const SLOTS = 'SELECT slot_id, team_id, conversation_id, role, name FROM team_slots';

export type TeamStore = ReturnType<typeof createTeamStore>;

export function createTeamStore({ sql }: Database) {
  // REPLACE puts the new record in place of a row with the same key, so a changed task is saved
  // the same way as a new one. `id` and `created_at` are copied out of the JSON because the
  // queries filter and sort by them. The values go in by position and must follow the column order
  // of the table.
  function saveRecord(teamId: string, kind: TeamActivityItem['kind'], record: TeamMailboxMessage | TeamTask): void {
    const { id, created_at } = record;
    sql('REPLACE INTO team_activity VALUES (?, ?, ?, ?, ?)').run(teamId, id, kind, created_at, JSON.stringify(record));
  }

  // The kind is part of the search, so the id of a task never finds a mail. Gives undefined when
  // there is no such row.
  function findRecord(teamId: string, kind: TeamActivityItem['kind'], id: string) {
    const select = sql<{ record: string }>(
      'SELECT record FROM team_activity WHERE team_id = ? AND id = ? AND kind = ?',
    );
    const row = select.get(teamId, id, kind);
    return row && JSON.parse(row.record);
  }

  /** The newest, oldest first. A negative limit takes all. */
  function listRecords(teamId: string, kind: TeamActivityItem['kind'], limit: number) {
    // Sorting downwards makes the limit keep the newest, and the reversal then restores reading
    // order. With records at times 1, 2, 3, 4 and a limit of 2 the query gives 4, 3 and the caller
    // gets 3, 4; sorting upwards would have kept 1, 2.
    return sql<{ record: string }>(
      'SELECT record FROM team_activity WHERE team_id = ? AND kind = ? ORDER BY created_at DESC, id DESC LIMIT ?',
    )
      .all(teamId, kind, limit)
      .reverse()
      .map(({ record }) => JSON.parse(record));
  }

  return {
    hasAny: () => sql('SELECT 1 FROM teams LIMIT 1').get() !== undefined,
    find: (id: string) => sql<StoredTeam>(`${TEAMS} WHERE id = ?`).get(id),

    // SQL answers the null test with 1 or 0, so the boolean is turned into the same numbers to
    // compare with it.
    list: (userId: string, isArchived: boolean) =>
      sql<StoredTeam>(`${TEAMS} WHERE user_id = ? AND (archived_at IS NOT NULL) = ? ORDER BY created_at DESC`).all(
        userId,
        Number(isArchived),
      ),

    // A stored run means that it was never cleared by `saveRun`, so these are the teams whose run
    // did not come to its end.
    listCutOff: () => sql<StoredTeam>(`${TEAMS} WHERE run IS NOT NULL AND archived_at IS NULL`).all(),

    // An existing team keeps its owner, workspace and creation time whatever is passed in. The
    // update does not touch `run` either, so renaming a team in the middle of a run does not lose
    // it, as a REPLACE of the whole row would.
    save(team: StoredTeam): void {
      sql(
        `INSERT INTO teams (id, user_id, name, workspace, session_mode, created_at, updated_at, archived_at)
         VALUES (:id, :user_id, :name, :workspace, :session_mode, :created_at, :updated_at, :archived_at)
         ON CONFLICT (id) DO UPDATE SET name = excluded.name, session_mode = excluded.session_mode,
           updated_at = excluded.updated_at, archived_at = excluded.archived_at`,
      ).run({ ...team });
    },

    remove(id: string): void {
      sql('DELETE FROM teams WHERE id = ?').run(id);
    },

    // The rowid gives the order in which the slots were added, and a rename does not move a slot,
    // since the update keeps its row.
    listSlots: (teamId: string) => sql<StoredSlot>(`${SLOTS} WHERE team_id = ? ORDER BY rowid`).all(teamId),
    findSlot: (slotId: string) => sql<StoredSlot>(`${SLOTS} WHERE slot_id = ?`).get(slotId),
    findSlotOf: (conversationId: string) => sql<StoredSlot>(`${SLOTS} WHERE conversation_id = ?`).get(conversationId),

    // For a known slot only the name is taken over. Its queue, pause and working flag stay as
    // `saveWork` left them.
    saveSlot(slot: StoredSlot): void {
      sql(
        `INSERT INTO team_slots (slot_id, team_id, conversation_id, role, name)
         VALUES (:slot_id, :team_id, :conversation_id, :role, :name)
         ON CONFLICT (slot_id) DO UPDATE SET name = excluded.name`,
      ).run({ ...slot });
    },

    removeSlot(slotId: string): void {
      sql('DELETE FROM team_slots WHERE slot_id = ?').run(slotId);
    },

    listWork: (teamId: string): StoredWork[] =>
      sql<{ slot_id: string; queue: string; is_paused: number; is_working: number }>(
        'SELECT slot_id, queue, is_paused, is_working FROM team_slots WHERE team_id = ? ORDER BY rowid',
      )
        .all(teamId)
        .map((row) => ({
          id: row.slot_id,
          queue: JSON.parse(row.queue),
          pause: PAUSES[row.is_paused],
          isWorking: row.is_working === 1,
        })),

    // The inverse of `listWork`: the pause is stored as its index in `PAUSES`, so 'limit' becomes
    // 2 and no pause becomes 0. Reordering that list would change the meaning of stored rows. For
    // a removed slot the update matches nothing, so a late save does not bring it back.
    saveWork({ id, queue, pause, isWorking }: StoredWork): void {
      const update = sql('UPDATE team_slots SET queue = ?, is_paused = ?, is_working = ? WHERE slot_id = ?');
      update.run(JSON.stringify(queue), PAUSES.indexOf(pause), Number(isWorking), id);
    },

    // Undefined stands both for a team without a run and for a team that does not exist.
    findRun(teamId: string): StoredRun | undefined {
      const run = sql<{ run: string | null }>('SELECT run FROM teams WHERE id = ?').get(teamId)?.run;
      return run ? JSON.parse(run) : undefined;
    },

    // Passing undefined clears the column, which also takes the team out of `listCutOff`.
    saveRun(teamId: string, run: StoredRun | undefined): void {
      sql('UPDATE teams SET run = ? WHERE id = ?').run(run ? JSON.stringify(run) : null, teamId);
    },

    saveMail: (teamId: string, mail: TeamMailboxMessage) => saveRecord(teamId, 'message', mail),
    findMail: (teamId: string, id: string): TeamMailboxMessage | undefined => findRecord(teamId, 'message', id),
    listMail: (teamId: string, limit: number): TeamMailboxMessage[] => listRecords(teamId, 'message', limit),

    saveTask: (teamId: string, task: TeamTask) => saveRecord(teamId, 'task', task),
    findTask: (teamId: string, id: string): TeamTask | undefined => findRecord(teamId, 'task', id),
    listTasks: (teamId: string, limit = -1): TeamTask[] => listRecords(teamId, 'task', limit),

    // `max` over no rows still gives one row, with null in it, so a team without activity answers
    // 0.
    findLatestTime: (teamId: string) =>
      sql<{ time: number | null }>('SELECT max(created_at) AS time FROM team_activity WHERE team_id = ?').get(teamId)
        ?.time ?? 0,

    /** From just past the cursor. */
    listActivity(teamId: string, { limit, direction, kind, cursor_ts, cursor_id = '' }: ActivityQuery) {
      // Without a cursor the start lies outside all real times: below them going up, above them
      // going down. The pair is compared as a whole: going down from (50, 'b') the next may be
      // (50, 'a') or (40, 'z'), but not (50, 'c'). Comparing times alone would skip or repeat
      // records of the same time.
      const [past, order, start] = direction === 'asc' ? ['>', 'ASC', -1] : ['<', 'DESC', Number.MAX_SAFE_INTEGER];
      // For 'all' the condition reads `kind <> 'all'`, which holds for every stored row, so the
      // number of parameters stays the same in both cases. Only fixed fragments are spliced into
      // the text; the values of the query are bound.
      return sql<{ kind: string; record: string }>(
        `SELECT kind, record FROM team_activity WHERE team_id = ? AND kind ${kind === 'all' ? '<>' : '='} ?
           AND (created_at, id) ${past} (?, ?) ORDER BY created_at ${order}, id ${order} LIMIT ?`,
      )
        .all(teamId, kind, cursor_ts ?? start, cursor_id, limit)
        .map((row): TeamActivityItem => {
          // The kind comes from the row, not from the query, since 'all' mixes both.
          const record = JSON.parse(row.record);
          return row.kind === 'task' ? { kind: 'task', task: record } : { kind: 'message', message: record };
        });
    },
  };
}
