import type { ModelChoice } from './model.ts';

export interface ChannelPluginStatus {
  id: string;
  type: string;
  name: string;
  enabled: boolean;
  connected: boolean;
  status?: string;
  last_connected?: number;
  activeUsers: number;
  botUsername?: string;
  hasToken: boolean;
  isExtension?: boolean;
  extensionMeta?: ExtensionChannelMeta;
  /** Why it is not connected, or what is wrong although it is. */
  error?: string;
}

export interface ExtensionChannelField {
  key: string;
  label: string;
  /** "boolean", "number", "select" or "password"; anything else is plain text. */
  type?: string;
  required?: boolean;
  default?: unknown;
  options?: string[];
}

export interface ExtensionChannelMeta {
  credentialFields?: ExtensionChannelField[];
  configFields?: ExtensionChannelField[];
  description?: string;
  icon?: string;
}

/** A person on a chat platform. */
export interface ChannelIdentity {
  platformUserId: string;
  platformType: string;
  display_name?: string;
}

export interface ChannelPairingRequest extends ChannelIdentity {
  code: string;
  requestedAt: number;
  expiresAt: number;
}

export interface ChannelAuthorizedUser extends ChannelIdentity {
  id: string;
  authorizedAt: number;
  lastActive?: number;
  session_id?: string;
}

export interface ChannelSession {
  id: string;
  user_id: string;
  agent_type: string;
  conversation_id?: string;
  workspace?: string;
  chatId?: string;
  created_at: number;
  lastActivity: number;
}

export interface ChannelPlatformSettings {
  /** Older settings name an agent instead. */
  assistant: { assistant_id?: string; custom_agent_id?: string; backend?: string; agent_type?: string } | null;
  default_model: ModelChoice | null;
}
