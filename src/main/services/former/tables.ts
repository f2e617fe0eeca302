import { getColumns, type SqliteDriver } from './driver.ts';

/** The tables of the former versions, each as the step that introduced it made it. */

const oneOf = (column: string, values?: readonly string[]) =>
  values ? `CHECK(${column} IN (${values.map((value) => `'${value}'`).join(', ')}))` : '';

export function createIndexes(table: string, indexes: Record<string, string>): string {
  return Object.entries(indexes)
    .map(([name, rest]) => `CREATE INDEX IF NOT EXISTS ${name} ON ${table} ${rest};`)
    .join('\n');
}

export function drop(kind: 'TABLE' | 'INDEX', ...names: string[]): string {
  return names.map((name) => `DROP ${kind} IF EXISTS ${name};`).join('\n');
}

export const USER_INDEXES = createIndexes('users', { idx_users_username: '(username)', idx_users_email: '(email)' });

export const SOURCE_INDEXES = createIndexes('conversations', {
  idx_conversations_source: '(source)',
  idx_conversations_source_updated: '(source, updated_at DESC)',
});

const CONVERSATION_INDEXES = createIndexes('conversations', {
  idx_conversations_user_id: '(user_id)',
  idx_conversations_updated_at: '(updated_at)',
  idx_conversations_type: '(type)',
  idx_conversations_user_updated: '(user_id, updated_at DESC)',
});

const PLUGIN_INDEXES = createIndexes('assistant_plugins', {
  idx_assistant_plugins_type: '(type)',
  idx_assistant_plugins_enabled: '(enabled)',
});

const conversationsTable = (name: string, types: readonly string[] | undefined, laterColumns = '') => `
  CREATE TABLE IF NOT EXISTS ${name} (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    type TEXT NOT NULL ${oneOf('type', types)},
    extra TEXT NOT NULL,
    model TEXT,
    status TEXT ${oneOf('status', ['pending', 'running', 'finished'])},
    ${laterColumns}
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );`;

const pluginsTable = (name: string, types?: readonly string[]) => `
  CREATE TABLE IF NOT EXISTS ${name} (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL ${oneOf('type', types)},
    name TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 0,
    config TEXT NOT NULL,
    status TEXT ${oneOf('status', ['created', 'initializing', 'ready', 'starting', 'running', 'stopping', 'stopped', 'error'])},
    last_connected INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );`;

export const FIRST_TABLES = `
  CREATE TABLE IF NOT EXISTS users (
    id TEXT PRIMARY KEY,
    username TEXT UNIQUE NOT NULL,
    email TEXT UNIQUE,
    password_hash TEXT NOT NULL,
    avatar_path TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    last_login INTEGER
  );
  ${USER_INDEXES}
  ${conversationsTable('conversations', ['gemini', 'acp', 'codex'])}
  ${CONVERSATION_INDEXES}
  CREATE TABLE IF NOT EXISTS messages (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
    msg_id TEXT,
    type TEXT NOT NULL,
    content TEXT NOT NULL,
    position TEXT,
    status TEXT,
    created_at INTEGER NOT NULL
  );`;

export const CHANNEL_TABLES = `
  ${pluginsTable('assistant_plugins', ['telegram', 'slack', 'discord'])}
  ${PLUGIN_INDEXES}
  CREATE TABLE IF NOT EXISTS assistant_users (
    id TEXT PRIMARY KEY,
    platform_user_id TEXT NOT NULL,
    platform_type TEXT NOT NULL,
    display_name TEXT,
    authorized_at INTEGER NOT NULL,
    last_active INTEGER,
    session_id TEXT,
    UNIQUE (platform_user_id, platform_type)
  );
  ${createIndexes('assistant_users', { idx_assistant_users_platform: '(platform_type, platform_user_id)' })}
  CREATE TABLE IF NOT EXISTS assistant_sessions (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES assistant_users(id) ON DELETE CASCADE,
    agent_type TEXT NOT NULL ${oneOf('agent_type', ['gemini', 'acp', 'codex'])},
    conversation_id TEXT REFERENCES conversations(id) ON DELETE SET NULL,
    workspace TEXT,
    created_at INTEGER NOT NULL,
    last_activity INTEGER NOT NULL
  );
  ${createIndexes('assistant_sessions', { idx_assistant_sessions_user: '(user_id)', idx_assistant_sessions_conversation: '(conversation_id)' })}
  CREATE TABLE IF NOT EXISTS assistant_pairing_codes (
    code TEXT PRIMARY KEY,
    platform_user_id TEXT NOT NULL,
    platform_type TEXT NOT NULL,
    display_name TEXT,
    requested_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' ${oneOf('status', ['pending', 'approved', 'rejected', 'expired'])}
  );
  ${createIndexes('assistant_pairing_codes', { idx_assistant_pairing_expires: '(expires_at)', idx_assistant_pairing_status: '(status)' })}`;

export const CRON_TABLE = `
  CREATE TABLE IF NOT EXISTS cron_jobs (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    enabled INTEGER DEFAULT 1,
    schedule_kind TEXT NOT NULL,
    schedule_value TEXT NOT NULL,
    schedule_tz TEXT,
    schedule_description TEXT NOT NULL,
    payload_message TEXT NOT NULL,
    conversation_id TEXT NOT NULL,
    conversation_title TEXT,
    agent_type TEXT NOT NULL,
    created_by TEXT NOT NULL,
    created_at INTEGER DEFAULT (strftime('%s', 'now') * 1000),
    updated_at INTEGER DEFAULT (strftime('%s', 'now') * 1000),
    next_run_at INTEGER,
    last_run_at INTEGER,
    last_status TEXT,
    last_error TEXT,
    run_count INTEGER DEFAULT 0,
    retry_count INTEGER DEFAULT 0,
    max_retries INTEGER DEFAULT 3
  );
  ${createIndexes('cron_jobs', {
    idx_cron_jobs_conversation: '(conversation_id)',
    idx_cron_jobs_next_run: '(next_run_at) WHERE enabled = 1',
    idx_cron_jobs_agent_type: '(agent_type)',
  })}`;

export const REMOTE_AGENTS_TABLE = `
  CREATE TABLE IF NOT EXISTS remote_agents (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    protocol TEXT NOT NULL DEFAULT 'openclaw',
    url TEXT NOT NULL,
    auth_type TEXT NOT NULL DEFAULT 'bearer',
    auth_token TEXT,
    avatar TEXT,
    description TEXT,
    status TEXT DEFAULT 'unknown',
    last_connected_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  ${createIndexes('remote_agents', { idx_remote_agents_protocol: '(protocol)' })}`;

export const TEAMS_TABLE = `
  CREATE TABLE IF NOT EXISTS teams (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    workspace TEXT NOT NULL,
    workspace_mode TEXT NOT NULL DEFAULT 'shared',
    agents TEXT NOT NULL DEFAULT '[]',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  ${createIndexes('teams', { idx_teams_user_id: '(user_id)', idx_teams_updated_at: '(updated_at)' })}`;

export const TEAM_WORK_TABLES = `
  CREATE TABLE IF NOT EXISTS mailbox (
    id TEXT PRIMARY KEY,
    team_id TEXT NOT NULL REFERENCES teams(id) ON DELETE CASCADE,
    to_agent_id TEXT NOT NULL,
    from_agent_id TEXT NOT NULL,
    type TEXT NOT NULL DEFAULT 'message',
    content TEXT NOT NULL,
    summary TEXT,
    read INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  );
  ${createIndexes('mailbox', { idx_mailbox_to: '(team_id, to_agent_id, read)' })}
  CREATE TABLE IF NOT EXISTS team_tasks (
    id TEXT PRIMARY KEY,
    team_id TEXT NOT NULL REFERENCES teams(id) ON DELETE CASCADE,
    subject TEXT NOT NULL,
    description TEXT,
    status TEXT NOT NULL DEFAULT 'pending',
    owner TEXT,
    blocked_by TEXT NOT NULL DEFAULT '[]',
    blocks TEXT NOT NULL DEFAULT '[]',
    metadata TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  ${createIndexes('team_tasks', { idx_tasks_team: '(team_id, status)' })}`;

export const ACP_SESSION_TABLE = `
  CREATE TABLE IF NOT EXISTS acp_session (
    conversation_id TEXT PRIMARY KEY,
    agent_backend TEXT NOT NULL,
    agent_source TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    session_id TEXT,
    session_status TEXT NOT NULL DEFAULT 'idle',
    session_config TEXT NOT NULL DEFAULT '{}',
    last_active_at INTEGER,
    suspended_at INTEGER
  );
  ${createIndexes('acp_session', {
    idx_acp_session_status: '(session_status)',
    idx_acp_session_suspended: "(session_status, suspended_at) WHERE session_status = 'suspended'",
    idx_acp_session_agent_id: '(agent_id)',
  })}`;

interface ConversationsShape {
  /** Any, when absent. */
  types?: readonly string[];
  sources?: readonly string[];
  hasChatId?: boolean;
}

/** SQLite cannot change a CHECK, so the table is copied into a new one. */
export function rebuildConversations(db: SqliteDriver, { types, sources, hasChatId }: ConversationsShape): void {
  const columns = ['id, user_id, name, type, extra, model, status, source, created_at, updated_at'];
  if (hasChatId && getColumns(db, 'conversations')?.has('channel_chat_id')) columns.push('channel_chat_id');
  db.exec(`
    ${conversationsTable('conversations_new', types, `source TEXT ${oneOf('source', sources)}, ${hasChatId ? 'channel_chat_id TEXT,' : ''}`)}
    INSERT INTO conversations_new (${columns}) SELECT ${columns} FROM conversations;
    DROP TABLE conversations;
    ALTER TABLE conversations_new RENAME TO conversations;
    ${CONVERSATION_INDEXES}
    ${SOURCE_INDEXES}`);
  if (hasChatId)
    db.exec(
      createIndexes('conversations', { idx_conversations_source_chat: '(source, channel_chat_id, updated_at DESC)' }),
    );
}

/** A plugin of a type outside the list is left out. */
export function rebuildPlugins(db: SqliteDriver, types?: readonly string[]): void {
  db.exec(`
    ${pluginsTable('assistant_plugins_new', types)}
    INSERT OR IGNORE INTO assistant_plugins_new SELECT * FROM assistant_plugins;
    DROP TABLE assistant_plugins;
    ALTER TABLE assistant_plugins_new RENAME TO assistant_plugins;
    ${PLUGIN_INDEXES}`);
}

/** Conversations of other sources stay, without one. */
export function narrowSources(db: SqliteDriver, shape: ConversationsShape & { sources: readonly string[] }): void {
  db.prepare('UPDATE conversations SET source = NULL WHERE source NOT IN (SELECT value FROM json_each(?))').run(
    JSON.stringify(shape.sources),
  );
  rebuildConversations(db, shape);
}
