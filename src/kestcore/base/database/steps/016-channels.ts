/**
 * Stores the chat platforms, the people on them and the conversations they lead. A person has at
 * most one pairing and one user row on a platform, so a new code must replace the earlier one,
 * even if that has expired, since nothing here removes expired rows. Each pair of user and chat
 * has one session: one user in two chats has two. Deleting a user ends the sessions but keeps
 * their conversations. In the inbox, a second delivery meets the primary key of the first, so a
 * row must stay after its "sealed_work" is cleared.
 */
export const channelsStep = `
-- Columns named "sealed_…" hold encrypted JSON: credentials, and reply addresses, some of which are tokens.
CREATE TABLE channel_plugins (
  platform TEXT PRIMARY KEY,
  is_enabled INTEGER NOT NULL,
  sealed_credentials TEXT NOT NULL,
  bot_username TEXT,
  last_connected INTEGER
) STRICT;

CREATE TABLE channel_settings (
  platform TEXT PRIMARY KEY,
  record TEXT NOT NULL
) STRICT;

CREATE TABLE channel_pairings (
  code TEXT PRIMARY KEY,
  platform_type TEXT NOT NULL,
  platform_user_id TEXT NOT NULL,
  display_name TEXT NOT NULL,
  requested_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL,
  sealed_address TEXT NOT NULL,
  UNIQUE (platform_type, platform_user_id)
) STRICT;

CREATE TABLE channel_users (
  id TEXT PRIMARY KEY,
  platform_type TEXT NOT NULL,
  platform_user_id TEXT NOT NULL,
  display_name TEXT NOT NULL,
  authorized_at INTEGER NOT NULL,
  UNIQUE (platform_type, platform_user_id)
) STRICT;

CREATE TABLE channel_sessions (
  id TEXT PRIMARY KEY,
  user_id TEXT NOT NULL REFERENCES channel_users ON DELETE CASCADE,
  chat_id TEXT NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  last_activity INTEGER NOT NULL,
  UNIQUE (user_id, chat_id)
) STRICT;
CREATE INDEX channel_sessions_by_conversation ON channel_sessions (conversation_id);

-- Platforms deliver at least once, so every message leaves its id. It keeps its work until it has been answered.
CREATE TABLE channel_inbox (
  platform TEXT NOT NULL,
  message_id TEXT NOT NULL,
  received_at INTEGER NOT NULL,
  sealed_work TEXT,
  PRIMARY KEY (platform, message_id)
) STRICT;
CREATE INDEX channel_inbox_by_time ON channel_inbox (received_at);
`;
