/*
 * Lists the schema changes of the old database, version by version, each with a way up and a way
 * down. Small builders make the entries: `change`, `undo`, `keep` and `columnOnce` each give a
 * function that does its work and returns a line for the log, and `step` wraps two of them so that
 * the line is printed under the version's number. The runner picks entries by version and calls
 * them inside one transaction with foreign keys off. A step that throws therefore takes the others
 * of that run back with it.
 */
import { addColumn, type SqliteDriver } from './driver.ts';
import {
  ACP_SESSION_TABLE,
  CHANNEL_TABLES,
  CRON_TABLE,
  createIndexes,
  drop,
  FIRST_TABLES,
  narrowSources,
  REMOTE_AGENTS_TABLE,
  rebuildConversations,
  rebuildPlugins,
  SOURCE_INDEXES,
  TEAM_WORK_TABLES,
  TEAMS_TABLE,
  USER_INDEXES,
} from './tables.ts';

/**
 * `up` and `down` must be synchronous and must not open a transaction of their own, because the
 * runner has already begun one.
 */
export interface LegacyMigration {
  version: number;
  name: string;
  up(db: SqliteDriver): void;
  down(db: SqliteDriver): void;
}

/** Changes the file, and answers its line for the log if it has one. */
type Change = (db: SqliteDriver) => { line?: string; isWarning?: boolean };

/** What the checks of the tables allowed, as it grew. */
const TYPES = ['gemini', 'acp', 'codex', 'openclaw-gateway', 'nanobot', 'remote', 'kestrix'];
/**
 * The order matters in this list and its neighbours, because `upTo` cuts them by position. A value
 * put in the middle would change what older steps allow; a new one belongs at the end.
 */
const SOURCES = ['kestui', 'telegram', 'lark', 'dingtalk'];
const PLATFORMS = ['telegram', 'slack', 'discord', 'lark', 'dingtalk'];
/**
 * Includes the last value itself: `upTo(PLATFORMS, 'lark')` gives telegram, slack, discord and
 * lark, without dingtalk. A value that is not in the list has the index -1, so the result is
 * empty, without an error.
 */
const upTo = (values: string[], last: string) => values.slice(0, values.indexOf(last) + 1);
/**
 * `shape('codex', 'telegram')` gives the types gemini, acp and codex, and the sources kestui and
 * telegram.
 */
const shape = (lastType: string, lastSource: string) => ({
  types: upTo(TYPES, lastType),
  sources: upTo(SOURCES, lastSource),
});
/**
 * Names no sources at all, unlike `shape`. The steps from 15 on use it, until step 22 leaves out
 * the types as well.
 */
const openShape = (lastType: string) => ({ types: upTo(TYPES, lastType), hasChatId: true });

/**
 * Nothing runs when the list is built, only when the returned function gets a database. The works
 * run in the given order, which steps rely on: step 20 makes the teams table before it adds a
 * column to it. With an undefined line the step does its work without a log entry of its own.
 */
function change(line: string | undefined, ...works: (string | ((db: SqliteDriver) => unknown))[]): Change {
  return (db) => {
    // A string is SQL and may hold several statements. What a function returns is dropped, so the
    // answer of `column` does not reach the log.
    for (const work of works) typeof work === 'string' ? db.exec(work) : work(db);
    return { line };
  };
}

const undo = (line: string, ...works: Parameters<typeof change>[1][]) => change(`Rolled back: ${line}`, ...works);
/**
 * Leaves the database as it is and only warns. The runner still lowers the version number, so the
 * same `up` can later meet columns that are already there. That works because they are added
 * through `addColumn`, which skips an existing one: after a rollback from 18 to 17, step 18 finds
 * `allow_insecure` and goes on.
 */
const keep =
  (line = 'Rollback skipped: cannot drop columns safely.'): Change =>
  () => ({ line, isWarning: true });
/**
 * The quiet form, for use among the works of `change`. It returns a function, since the table may
 * not exist before the earlier works have run.
 */
const column =
  (table: string, name: string, definition = 'TEXT') =>
  (db: SqliteDriver) =>
    addColumn(db, table, name, definition);

/**
 * The form for a step that consists of one column: its log line tells whether the column was added
 * or was there before. An existing column keeps its old definition, even if it differs from the
 * one given here.
 */
function columnOnce(table: string, name: string, definition = 'TEXT', skipping = 'skipping'): Change {
  return (db) => ({
    line: addColumn(db, table, name, definition)
      ? `Added ${name} column to ${table} table`
      : `${name} column already exists, ${skipping}`,
  });
}

function step(version: number, name: string, up: Change, down: Change): LegacyMigration {
  // Binds the version number to the log line, so that the builders need not know which step they
  // serve.
  const logged = (apply: Change) => (db: SqliteDriver) => {
    // The work is done here, before the line is printed. If it throws, no line claims a success.
    const { line, isWarning } = apply(db);
    if (line) console[isWarning ? 'warn' : 'info'](`[Migration v${version}] ${line}`);
  };
  return { version, name, up: logged(up), down: logged(down) };
}

/**
 * The messages go first, because they are found through their conversations. They have to be
 * deleted by name: foreign keys are off while the steps run, so no cascade would do it. The undo
 * steps run this before they rebuild the table with a list that lacks the type.
 */
const deleteOfType = (type: string) => `
  DELETE FROM messages WHERE conversation_id IN (SELECT id FROM conversations WHERE type = '${type}');
  DELETE FROM conversations WHERE type = '${type}';`;

/**
 * Must stay sorted by version. The runner filters this list without sorting it: from 20 to 22 it
 * runs 21 and then 22, and a rollback takes the same entries in reverse. Steps that do nothing,
 * such as 4, keep their place so that the log shows each version. A released step is bound to the
 * state that the ones before it leave, so a further change to the schema belongs in a new entry at
 * the end.
 */
export const ALL_MIGRATIONS: readonly LegacyMigration[] = [
  step(
    1,
    'Initial schema',
    change('Created the first tables', FIRST_TABLES),
    undo('Removed the first tables', drop('TABLE', 'messages', 'conversations', 'users')),
  ),
  step(
    2,
    'Add performance indexes',
    change(
      'Added performance indexes',
      createIndexes('messages', {
        idx_messages_conv_created_desc: '(conversation_id, created_at DESC)',
        idx_messages_type_created: '(type, created_at DESC)',
      }),
      createIndexes('conversations', { idx_conversations_user_type: '(user_id, type)' }),
    ),
    undo(
      'Removed performance indexes',
      drop('INDEX', 'idx_messages_conv_created_desc', 'idx_messages_type_created', 'idx_conversations_user_type'),
    ),
  ),
  step(
    3,
    'Add full-text search (skipped)',
    change('FTS support skipped (removed, will be added back later)'),
    undo('Removed full-text search', drop('TABLE', 'messages_fts')),
  ),
  step(
    4,
    'Removed user_preferences table',
    change('Skipped (user_preferences table removed)'),
    undo('No-op (user_preferences table removed)'),
  ),
  step(
    5,
    'Remove FTS table',
    change('Removed FTS table (cleanup for FTS removal)', drop('TABLE', 'messages_fts')),
    undo('FTS table remains removed (deprecated feature)'),
  ),
  step(
    6,
    'Add jwt_secret to users table',
    columnOnce('users', 'jwt_secret'),
    undo('Removed jwt_secret column from users table', 'ALTER TABLE users DROP COLUMN jwt_secret', USER_INDEXES),
  ),
  step(
    7,
    'Add Personal Assistant tables',
    change('Added Personal Assistant tables', CHANNEL_TABLES),
    undo(
      'Removed Personal Assistant tables',
      drop('TABLE', 'assistant_pairing_codes', 'assistant_sessions', 'assistant_users', 'assistant_plugins'),
    ),
  ),
  step(
    8,
    'Add source column to conversations',
    (db) => {
      // Called at once instead of being handed to `step`, because the indexes must follow it and
      // its line is still wanted for the log.
      const added = columnOnce(
        'conversations',
        'source',
        "TEXT CHECK(source IN ('kestui', 'telegram'))",
        'skipping ALTER',
      )(db);
      // Runs even if the column was there already, as the indexes may still be missing then.
      db.exec(SOURCE_INDEXES);
      return added;
    },
    undo('Removed source indexes', drop('INDEX', 'idx_conversations_source', 'idx_conversations_source_updated')),
  ),
  step(
    9,
    'Add cron_jobs table',
    change('Added cron_jobs table', CRON_TABLE),
    undo('Removed cron_jobs table', drop('TABLE', 'cron_jobs')),
  ),
  step(
    10,
    'Add lark to assistant_plugins type constraint',
    change('Added lark to assistant_plugins type constraint', (db) => rebuildPlugins(db, upTo(PLATFORMS, 'lark'))),
    undo('Removed lark from assistant_plugins type constraint', (db) => rebuildPlugins(db, upTo(PLATFORMS, 'discord'))),
  ),
  step(
    11,
    'Add openclaw-gateway to conversations type constraint',
    change('Added openclaw-gateway to conversations type constraint', (db) =>
      narrowSources(db, shape('openclaw-gateway', 'telegram')),
    ),
    undo('Removed openclaw-gateway from conversations type constraint', deleteOfType('openclaw-gateway'), (db) =>
      rebuildConversations(db, shape('codex', 'telegram')),
    ),
  ),
  step(
    12,
    'Add lark to conversations source constraint',
    change('Added lark to conversations source constraint', (db) =>
      narrowSources(db, shape('openclaw-gateway', 'lark')),
    ),
    undo('Removed lark from conversations source constraint', (db) =>
      narrowSources(db, shape('openclaw-gateway', 'telegram')),
    ),
  ),
  step(
    13,
    'Add nanobot to conversations type constraint',
    change('Added nanobot to conversations type constraint', (db) =>
      rebuildConversations(db, shape('nanobot', 'lark')),
    ),
    undo('Removed nanobot from conversations type constraint', deleteOfType('nanobot'), (db) =>
      rebuildConversations(db, shape('openclaw-gateway', 'lark')),
    ),
  ),
  step(
    14,
    'Add dingtalk to assistant_plugins type and conversations source constraints',
    change(
      'Added dingtalk support and channel_chat_id for per-chat isolation',
      (db) => rebuildPlugins(db, PLATFORMS),
      (db) => narrowSources(db, { ...shape('nanobot', 'dingtalk'), hasChatId: true }),
      column('assistant_sessions', 'chat_id'),
    ),
    undo(
      'Removed dingtalk and channel_chat_id',
      (db) => rebuildPlugins(db, upTo(PLATFORMS, 'lark')),
      (db) => narrowSources(db, shape('nanobot', 'lark')),
    ),
  ),
  step(
    15,
    'Remove strict constraints for extension channels',
    change(
      'Removed strict constraints for extension channels',
      (db) => rebuildPlugins(db),
      (db) => rebuildConversations(db, openShape('nanobot')),
    ),
    keep('Rollback skipped to prevent data loss of extension channels.'),
  ),
  step(
    16,
    'Add remote_agents table and remote conversation type',
    change('Added remote_agents table and remote conversation type', REMOTE_AGENTS_TABLE, (db) =>
      rebuildConversations(db, openShape('remote')),
    ),
    undo('Removed remote_agents table', drop('TABLE', 'remote_agents')),
  ),
  step(
    17,
    'Add device identity columns to remote_agents',
    change(
      'Added device identity columns to remote_agents',
      ...['device_id', 'device_public_key', 'device_private_key', 'device_token'].map((name) =>
        column('remote_agents', name),
      ),
    ),
    keep(),
  ),
  step(
    18,
    'Add allow_insecure column to remote_agents',
    change(
      'Added allow_insecure column to remote_agents',
      column('remote_agents', 'allow_insecure', 'INTEGER DEFAULT 0'),
    ),
    keep(),
  ),
  step(19, 'Add teams table', change(undefined, TEAMS_TABLE), change(undefined, drop('TABLE', 'teams'))),
  step(
    20,
    'Add lead_agent_id to teams, create mailbox and team_tasks tables',
    change(undefined, TEAMS_TABLE, column('teams', 'lead_agent_id', "TEXT NOT NULL DEFAULT ''"), TEAM_WORK_TABLES),
    change(undefined, drop('TABLE', 'team_tasks', 'mailbox')),
  ),
  step(
    21,
    "Add 'kestrix' to conversations type CHECK",
    change("Added 'kestrix' to conversations type CHECK", (db) => rebuildConversations(db, openShape('kestrix'))),
    undo("Removed 'kestrix' from conversations type CHECK", deleteOfType('kestrix'), (db) =>
      rebuildConversations(db, openShape('remote')),
    ),
  ),
  step(
    22,
    'Remove type CHECK, add cron columns, hidden messages',
    change(
      'Removed type CHECK, added cron columns, hidden messages',
      (db) => rebuildConversations(db, { hasChatId: true }),
      // One "extra" that is not JSON would fail the index, and with it the whole upgrade.
      createIndexes('conversations', {
        idx_conversations_cron_job_id: "(json_extract(extra, '$.cron_job_id')) WHERE json_valid(extra)",
      }),
      column('cron_jobs', 'execution_mode', "TEXT DEFAULT 'existing'"),
      column('cron_jobs', 'agent_config'),
      "UPDATE cron_jobs SET execution_mode = 'new_conversation' WHERE coalesce(conversation_id, '') = ''",
      column('messages', 'hidden', 'INTEGER DEFAULT 0'),
    ),
    keep('Rollback skipped: re-adding CHECK constraint could reject existing data.'),
  ),
  step(
    23,
    'Add session_mode to teams table',
    change('Added session_mode column to teams table', column('teams', 'session_mode')),
    keep(),
  ),
  step(
    24,
    'Add description to cron_jobs table',
    change('Added description column to cron_jobs table', column('cron_jobs', 'description')),
    keep(),
  ),
  step(25, 'Add files column to mailbox table', columnOnce('mailbox', 'files'), keep()),
  step(
    26,
    'Add acp_session table',
    change('Added acp_session table', ACP_SESSION_TABLE),
    undo('Removed acp_session table', drop('TABLE', 'acp_session')),
  ),
];
