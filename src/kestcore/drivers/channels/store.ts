/*
 * Holds the SQL for the channels: plugins, settings, pairing codes, users, sessions and an inbox
 * of received messages. The functions share the database handle and keep no state of their own.
 * Inserts without a column list depend on the order of the table's columns, so a change to a table
 * has to be matched here. The inbox serves two ends: it recognises repeated messages, and it holds
 * work that has yet to be finished.
 */
import type { ApiAuthorizedUser, ApiPairingRequest } from '../../../common/api/channel-mappers.ts';
import type { ChannelPlatformSettings } from '../../../common/records/channel.ts';
import type { Database } from '../../base/database/database.ts';
import type { PlatformId } from './catalogue.ts';

export interface PluginRow {
  platform: PlatformId;
  /**
   * A number because SQLite has no boolean type; the query for enabled plugins takes anything but
   * zero as on.
   */
  is_enabled: number;
  sealed_credentials: string;
  bot_username: string | null;
  last_connected: number | null;
}

type Identity = { platform_type: PlatformId; platform_user_id: string; display_name: string };
/**
 * The identity fields are taken out of the API type and put back with the narrower platform type.
 */
export type PairingRow = Omit<ApiPairingRequest, keyof Identity> & Identity & { sealed_address: string };
export type UserRow = Pick<ApiAuthorizedUser, 'id' | 'authorized_at'> & Identity;

type SessionRow = {
  id: string;
  user_id: string;
  chat_id: string;
  conversation_id: string;
  created_at: number;
  last_activity: number;
};

export type ChannelStore = ReturnType<typeof createChannelStore>;

export function createChannelStore({ sql, transaction, flush }: Database) {
  return {
    transaction,
    flush,

    hasEnabledPlugin: () => sql('SELECT 1 FROM channel_plugins WHERE is_enabled').get() !== undefined,
    findPlugin: (platform: PlatformId) =>
      sql<PluginRow>('SELECT * FROM channel_plugins WHERE platform = ?').get(platform),
    // Replaces the whole row, so the caller must pass the fields it does not want to change as
    // well.
    savePlugin(row: PluginRow): void {
      sql(
        'REPLACE INTO channel_plugins VALUES (:platform, :is_enabled, :sealed_credentials, :bot_username, :last_connected)',
      ).run({ ...row });
    },
    removePlugin: (platform: PlatformId) => void sql('DELETE FROM channel_plugins WHERE platform = ?').run(platform),

    // A platform without a saved row gets nulls for both settings, so callers need not handle a
    // missing record.
    readSettings(platform: string): ChannelPlatformSettings {
      const row = sql<{ record: string }>('SELECT record FROM channel_settings WHERE platform = ?').get(platform);
      return row ? JSON.parse(row.record) : { assistant: null, default_model: null };
    },
    saveSettings(platform: string, settings: ChannelPlatformSettings): void {
      sql('REPLACE INTO channel_settings VALUES (?, ?)').run(platform, JSON.stringify(settings));
    },

    /** The pairing codes that have not expired, the newest first. */
    listPairings: (nowMs: number) =>
      sql<PairingRow>('SELECT * FROM channel_pairings WHERE expires_at > ? ORDER BY requested_at DESC').all(nowMs),
    // Clears expired codes first, taking the new request's time as now. The bounds agree with
    // listPairings: a code that expires at 1000 is neither listed at 1000 nor kept by a request
    // made at 1000.
    addPairing(row: PairingRow): void {
      sql('DELETE FROM channel_pairings WHERE expires_at <= ?').run(row.requested_at);
      sql(`INSERT INTO channel_pairings
           VALUES (:code, :platform_type, :platform_user_id, :display_name, :requested_at, :expires_at, :sealed_address)`).run(
        { ...row },
      );
    },
    removePairing: (code: string) => void sql('DELETE FROM channel_pairings WHERE code = ?').run(code),

    listUsers: () => sql<UserRow>('SELECT * FROM channel_users ORDER BY authorized_at DESC').all(),
    findUser: (platform: PlatformId, platformUserId: string) =>
      sql<UserRow>('SELECT * FROM channel_users WHERE platform_type = ? AND platform_user_id = ?').get(
        platform,
        platformUserId,
      ),
    addUser(row: UserRow): void {
      sql(
        'INSERT INTO channel_users VALUES (:id, :platform_type, :platform_user_id, :display_name, :authorized_at)',
      ).run({ ...row });
    },
    // Names the user's row only; the service ends the chats in a step of its own.
    removeUser: (id: string) => void sql('DELETE FROM channel_users WHERE id = ?').run(id),

    /** The last used one first. */
    listSessions: () => sql<SessionRow>('SELECT * FROM channel_sessions ORDER BY last_activity DESC').all(),
    findSession: (userId: string, chatId: string) =>
      sql<SessionRow>('SELECT * FROM channel_sessions WHERE user_id = ? AND chat_id = ?').get(userId, chatId),
    saveSession(row: SessionRow): void {
      sql(
        'REPLACE INTO channel_sessions VALUES (:id, :user_id, :chat_id, :conversation_id, :created_at, :last_activity)',
      ).run({ ...row });
    },

    /** False when the message has come before. */
    noteMessage: (platform: PlatformId, messageId: string, nowMs: number) =>
      sql('INSERT OR IGNORE INTO channel_inbox VALUES (?, ?, ?, NULL)').run(platform, messageId, nowMs).changes > 0,
    // Null clears the work but keeps the row, so the message still counts as seen. The message
    // must have been noted before, since an update of a missing row does nothing.
    saveWork(platform: PlatformId, messageId: string, sealedWork: string | null): void {
      sql('UPDATE channel_inbox SET sealed_work = ? WHERE platform = ? AND message_id = ?').run(
        sealedWork,
        platform,
        messageId,
      );
    },
    // Sorting by rowid gives the work back in the order in which the messages were noted.
    listWork: () =>
      sql<{ sealed_work: string }>('SELECT sealed_work FROM channel_inbox WHERE sealed_work IS NOT NULL ORDER BY rowid')
        .all()
        .map(({ sealed_work }) => sealed_work),
    // Work that is still stored with such an old message goes too.
    forgetMessages: (beforeMs: number) => void sql('DELETE FROM channel_inbox WHERE received_at < ?').run(beforeMs),
  };
}
