export const ERROR_OWNERSHIPS = ['kestui', 'user_agent', 'user_llm_provider', 'unknown_upstream'] as const;
export type ErrorOwnership = (typeof ERROR_OWNERSHIPS)[number];

export const TIP_RESOLUTION_KINDS = [
  'retry',
  'wait_for_current_response',
  'start_new_session',
  'reconnect_agent',
  'check_agent_login',
  'check_agent_installation',
  'check_agent_version',
  'check_local_command',
  'check_provider_credentials',
  'check_provider_billing',
  'check_provider_base_url',
  'change_model',
  'reduce_context',
  'send_feedback',
  'allow_more_time',
] as const;
export type TipResolutionKind = (typeof TIP_RESOLUTION_KINDS)[number];

export const TIP_RESOLUTION_TARGETS = ['provider_settings', 'agent_settings', 'new_conversation', 'feedback'] as const;
export type TipResolutionTarget = (typeof TIP_RESOLUTION_TARGETS)[number];

export interface TipErrorResolution {
  kind: TipResolutionKind;
  target?: TipResolutionTarget;
}

export interface RawErrorInfo {
  name?: string;
  message?: string;
  code?: string;
  status?: number;
  stack?: string;
}

export interface TipErrorInfo {
  message: string;
  code?: string;
  ownership?: ErrorOwnership;
  detail?: string;
  workspacePath?: string;
  retryable?: boolean;
  feedback_recommended?: boolean;
  resolution?: TipErrorResolution;
  rawError?: RawErrorInfo;
}

export type TipType = 'success' | 'warning' | 'error' | 'info';

export interface TipsMessageContent {
  content: string;
  type: TipType;
  /** Names a locale text, whose placeholders `params` fills. */
  code?: string;
  params?: Record<string, unknown>;
  error?: TipErrorInfo;
  /** A later tip with the same key takes this one's place. */
  supersedes_key?: string;
}
