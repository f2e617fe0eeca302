import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { createLegacyDatabase, type LegacyFile } from '../../../../test/support/legacy-database.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { openSqliteDriver, type SqliteDriver } from './driver.ts';
import { getDatabaseVersion, rollbackMigration } from './runner.ts';
import { runLegacyDatabaseMigrations } from './start.ts';

for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {});

/** Columns in order ("#" integer, "!" not null, "=" default), then the indexes without their "idx_". */
const FINAL_SCHEMA = {
  acp_session:
    "conversation_id agent_backend! agent_source! agent_id! session_id session_status!='idle' session_config!='{}' last_active_at# suspended_at# | acp_session_agent_id acp_session_status acp_session_suspended",
  assistant_pairing_codes:
    "code platform_user_id! platform_type! display_name requested_at#! expires_at#! status!='pending' | assistant_pairing_expires assistant_pairing_status",
  assistant_plugins:
    'id type! name! enabled#!=0 config! status last_connected# created_at#! updated_at#! | assistant_plugins_enabled assistant_plugins_type',
  assistant_sessions:
    'id user_id! agent_type! conversation_id workspace created_at#! last_activity#! chat_id | assistant_sessions_conversation assistant_sessions_user',
  assistant_users:
    'id platform_user_id! platform_type! display_name authorized_at#! last_active# session_id | assistant_users_platform',
  conversations:
    'id user_id! name! type! extra! model status source channel_chat_id created_at#! updated_at#! pinned#!=0 pinned_at# | conversations_cron_job_id conversations_source conversations_source_chat conversations_source_updated conversations_type conversations_updated_at conversations_user_id conversations_user_updated',
  cron_jobs:
    "id name! enabled#=1 schedule_kind! schedule_value! schedule_tz schedule_description! payload_message! conversation_id! conversation_title agent_type! created_by! created_at#=now updated_at#=now next_run_at# last_run_at# last_status last_error run_count#=0 retry_count#=0 max_retries#=3 execution_mode='existing' agent_config description skill_content | cron_jobs_agent_type cron_jobs_conversation cron_jobs_next_run",
  mailbox:
    "id team_id! to_agent_id! from_agent_id! type!='message' content! summary read#!=0 created_at#! files | mailbox_to",
  messages:
    'id conversation_id! msg_id type! content! position status created_at#! hidden#=0 | messages_conv_created_desc messages_type_created',
  remote_agents:
    "id name! protocol!='openclaw' url! auth_type!='bearer' auth_token avatar description status='unknown' last_connected_at# created_at#! updated_at#! device_id device_public_key device_private_key device_token allow_insecure#=0 | remote_agents_protocol",
  team_tasks:
    "id team_id! subject! description status!='pending' owner blocked_by!='[]' blocks!='[]' metadata!='{}' created_at#! updated_at#! | tasks_team",
  teams:
    "id user_id! name! workspace! workspace_mode!='shared' agents!='[]' created_at#! updated_at#! lead_agent_id!='' session_mode agents_version!='1.0.0' | teams_updated_at teams_user_id",
  users:
    'id username! email password_hash! avatar_path created_at#! updated_at#! last_login# jwt_secret | users_email users_username',
};

function describeSchema(db: SqliteDriver): Record<string, string> {
  const describeTable = (table: unknown) => {
    const columns = db.pragma(`table_info(${table})`).map(({ name, type, notnull, dflt_value: fallback }) => {
      const shown = fallback === null ? '' : `=${String(fallback).includes('strftime') ? 'now' : fallback}`;
      return `${name}${type === 'INTEGER' ? '#' : ''}${notnull ? '!' : ''}${shown}`;
    });
    const indexes = db.pragma(`index_list(${table})`).flatMap(({ name }) => /^idx_(.*)/.exec(String(name))?.[1] ?? []);
    return [...columns, '|', ...indexes.sort()].join(' ');
  };
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
  return Object.fromEntries(tables.map(({ name }) => [name, describeTable(name)]));
}

for (const version of [1, 10, 21, 26]) {
  test(`a file of version ${version} gets the last schema and keeps its rows, also one with broken JSON`, async () => {
    using folder = createTemporaryFolder();
    using db = createLegacyDatabase(folder.path, version);
    db.addChat('a', { source: 'telegram', channel_chat_id: '7' }, ['Hello', 'Hi']);
    db.addChat('broken', { extra: 'not JSON' });

    const versions = version < 26 ? `v${version}->v26` : 'noop(v26)';
    assert.equal(await runLegacyDatabaseMigrations(db.path), `${versions} handoffRepair=4`);
    assert.equal(await runLegacyDatabaseMigrations(db.path), 'noop(v26) handoffRepair=0');
    using upgraded = openSqliteDriver(db.path);
    assert.deepEqual(describeSchema(upgraded), FINAL_SCHEMA);
    const rows = upgraded
      .prepare(
        'SELECT source, channel_chat_id AS chat, (SELECT count(*) FROM messages) AS messages FROM conversations ORDER BY id',
      )
      .all();
    assert.partialDeepStrictEqual(rows, [
      { source: version >= 8 ? 'telegram' : null, chat: version >= 14 ? '7' : null, messages: 2 },
      {},
    ]);
  });
}

const OBSTACLES: Record<string, (db: LegacyFile) => void> = {
  'its last step fails': (db) => db.exec('CREATE TABLE acp_session (other TEXT)'),
  'another process holds it': (db) => db.exec('BEGIN EXCLUSIVE'),
  'it is no database': (db) => writeFileSync(db.path, 'rubbish '.repeat(1000)),
};

for (const [name, hinder] of Object.entries(OBSTACLES)) {
  test(`when ${name}, the file stays as it was and the start goes on`, async () => {
    using folder = createTemporaryFolder();
    using db = createLegacyDatabase(folder.path, 10);
    db.addChat('a', {}, ['Hello']);
    hinder(db);
    const before = readFileSync(db.path);
    assert.equal(await runLegacyDatabaseMigrations(db.path), 'failed');
    assert.ok(readFileSync(db.path).equals(before));
  });
}

test('a reference that was broken before does not keep the rest back', async () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(folder.path, 10);
  db.addChat('a', {}, ['Hello']);
  db.exec("PRAGMA foreign_keys = OFF; UPDATE messages SET conversation_id = 'gone'");
  assert.match(await runLegacyDatabaseMigrations(db.path), /^v10->v26/);
});

test('a file of a later version keeps it, and without a file nothing is made', async () => {
  using folder = createTemporaryFolder();
  assert.equal(await runLegacyDatabaseMigrations(join(folder.path, 'absent', 'old.db')), 'skipped');
  assert.deepEqual(readdirSync(folder.path), []);

  using db = createLegacyDatabase(folder.path, 26);
  db.pragma('user_version = 30');
  assert.match(await runLegacyDatabaseMigrations(db.path), /^noop\(v30\)/);
  assert.ok(existsSync(db.path) && getDatabaseVersion(db) === 30);
});

test('every step can be taken back', () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(folder.path, 26);
  db.addChat('a', { type: 'kestrix' }, ['Hello']);
  rollbackMigration(db, 26, 0);
  assert.deepEqual([describeSchema(db), getDatabaseVersion(db)], [{}, 0]);
});
