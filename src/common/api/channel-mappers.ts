/*
 * Turns channel records from the backend's form into the application's, one pure function for each
 * kind of record. Pairing requests and authorized users both describe a person, and share
 * `fromApiIdentity` for that part. Not every name becomes camel case: `last_connected`,
 * `session_id` and `display_name` stay as they are, so follow the target type and not the pattern
 * when adding a field.
 */
import type {
  ChannelAuthorizedUser,
  ChannelIdentity,
  ChannelPairingRequest,
  ChannelPluginStatus,
  ChannelSession,
} from '../records/channel.ts';

export interface ApiPluginStatus
  extends Pick<ChannelPluginStatus, 'name' | 'enabled' | 'status' | 'last_connected' | 'error'> {
  /**
   * The id and the type may each come under either of two names, so all four are optional here;
   * the mapper settles which one counts.
   */
  plugin_id?: string;
  id?: string;
  type?: string;
  plugin_type?: string;
  connected?: boolean;
  active_users?: number;
  bot_username?: string;
  has_token?: boolean;
  is_extension?: boolean;
  extension_meta?: ChannelPluginStatus['extensionMeta'];
}

interface ApiIdentity {
  platform_user_id: string;
  platform_type: string;
  display_name?: string;
}

export interface ApiPairingRequest extends ApiIdentity {
  code: string;
  requested_at: number;
  expires_at: number;
}

export interface ApiAuthorizedUser extends ApiIdentity {
  id: string;
  authorized_at: number;
  last_active?: number;
  session_id?: string;
}

export interface ApiChannelSession extends Omit<ChannelSession, 'chatId' | 'lastActivity'> {
  chat_id?: string;
  last_activity: number;
}

export function fromApiPluginStatus(raw: ApiPluginStatus): ChannelPluginStatus {
  // `plugin_id` goes before `id`, but `type` before `plugin_type`. With `{ id: 'a', plugin_type:
  // 'b' }` the result has id `a` and type `b`. `??` passes over null and undefined only, so an
  // empty `plugin_id` is kept.
  return {
    id: raw.plugin_id ?? raw.id ?? '',
    type: raw.type ?? raw.plugin_type ?? '',
    name: raw.name,
    enabled: raw.enabled,
    connected: raw.connected ?? false,
    status: raw.status,
    last_connected: raw.last_connected,
    activeUsers: raw.active_users ?? 0,
    botUsername: raw.bot_username,
    hasToken: raw.has_token ?? false,
    isExtension: raw.is_extension,
    extensionMeta: raw.extension_meta,
    error: raw.error,
  };
}

export function fromApiPairingRequest(raw: ApiPairingRequest): ChannelPairingRequest {
  return { ...fromApiIdentity(raw), code: raw.code, requestedAt: raw.requested_at, expiresAt: raw.expires_at };
}

export function fromApiAuthorizedUser(raw: ApiAuthorizedUser): ChannelAuthorizedUser {
  const { id, authorized_at, last_active, session_id } = raw;
  return { ...fromApiIdentity(raw), id, authorizedAt: authorized_at, lastActive: last_active, session_id };
}

/**
 * Only the two renamed fields are taken out; the others pass through untouched, including one that
 * is later added to `ChannelSession`.
 */
export function fromApiChannelSession({ chat_id, last_activity, ...session }: ApiChannelSession): ChannelSession {
  return { ...session, chatId: chat_id, lastActivity: last_activity };
}

function fromApiIdentity({ platform_user_id, platform_type, display_name }: ApiIdentity): ChannelIdentity {
  return { platformUserId: platform_user_id, platformType: platform_type, display_name };
}
