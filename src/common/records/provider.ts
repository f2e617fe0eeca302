export interface ModelHealth {
  status: 'unknown' | 'healthy' | 'unhealthy';
  last_check?: number;
  /** Milliseconds. */
  latency?: number;
  error?: string;
}

export interface ModelSettings {
  openai_api_mode?: 'responses' | 'chat_completions';
  image_input?: 'auto' | 'on' | 'off';
}

export interface BedrockConfig {
  auth_method: string;
  region: string;
  access_key_id?: string;
  secret_access_key?: string;
  profile?: string;
}

export interface ModelProvider {
  id: string;
  /** "openai", "anthropic", "gemini", "new-api" or "custom"; any other counts as "custom". */
  platform: string;
  name: string;
  base_url: string;
  /** The address is used as it is, with no path appended. */
  is_full_url?: boolean;
  /** One key a line. Windows get them masked, and a masked key sent back keeps the stored one. */
  api_key: string;
  models: string[];
  enabled: boolean;
  capabilities?: unknown[];
  context_limit?: number;
  /** This map and the three below are keyed by model name. */
  model_protocols?: Record<string, string>;
  model_enabled?: Record<string, boolean>;
  model_health?: Record<string, ModelHealth>;
  model_settings?: Record<string, ModelSettings>;
  bedrock_config?: BedrockConfig;
}

export type ModelProviderDraft = Pick<ModelProvider, 'platform' | 'name'> & Partial<ModelProvider>;

export interface ModelListRequest extends Pick<ModelProvider, 'platform' | 'base_url' | 'api_key' | 'bedrock_config'> {
  /** The provider that is being edited: masks in `api_key` stand for its keys, as long as the server is the same. */
  id?: string;
  is_full_url?: boolean;
  /** Try nearby addresses when the given one lists no models. */
  try_fix?: boolean;
}

export interface ModelList {
  models: string[];
  fixed_base_url?: string;
}

export interface ProtocolDetection {
  protocol?: string;
  error?: string;
  keys?: { total: number; valid: number; invalid: number };
}
