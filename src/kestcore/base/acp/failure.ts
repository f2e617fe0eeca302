import type { TipErrorInfo } from '../../../common/records/tip.ts';
import { errorMessage, isRecord } from '../../../common/values.ts';
import { DISK_MESSAGES, findDiskFailure } from '../errors.ts';

type Advice = Pick<TipErrorInfo, 'ownership' | 'retryable' | 'resolution'>;

const checkInstallation: Advice = {
  ownership: 'user_agent',
  retryable: false,
  resolution: { kind: 'check_agent_installation', target: 'agent_settings' },
};
const checkVersion: Advice = {
  ownership: 'user_agent',
  retryable: false,
  resolution: { kind: 'check_agent_version', target: 'agent_settings' },
};
const reconnect: Advice = { ownership: 'user_agent', retryable: true, resolution: { kind: 'reconnect_agent' } };

const ADVICE_BY_CODE = {
  USER_AGENT_NOT_INSTALLED: checkInstallation,
  USER_AGENT_COMMAND_NOT_FOUND: checkInstallation,
  USER_AGENT_STARTUP_FAILED: checkInstallation,
  USER_AGENT_HANDSHAKE_TIMEOUT: reconnect,
  USER_AGENT_DISCONNECTED: reconnect,
  USER_AGENT_PROTOCOL_ERROR: reconnect,
  USER_AGENT_RESOURCE_NOT_FOUND: reconnect,
  USER_AGENT_SESSION_NOT_FOUND: reconnect,
  USER_AGENT_PROTOCOL_MISMATCH: checkVersion,
  USER_AGENT_PROTOCOL_PARSE_ERROR: checkVersion,
  USER_AGENT_INVALID_REQUEST: checkVersion,
  USER_AGENT_UNSUPPORTED_METHOD: checkVersion,
  USER_AGENT_INVALID_PARAMS: checkVersion,
  USER_AGENT_AUTH_REQUIRED: {
    ownership: 'user_agent',
    retryable: false,
    resolution: { kind: 'check_agent_login', target: 'agent_settings' },
  },
  USER_AGENT_OUTDATED: { ownership: 'user_agent', retryable: false },
  USER_LLM_PROVIDER_BILLING_REQUIRED: {
    ownership: 'user_llm_provider',
    retryable: false,
    resolution: { kind: 'check_provider_billing' },
  },
  USER_LLM_PROVIDER_RATE_LIMITED: { ownership: 'user_llm_provider', retryable: true, resolution: { kind: 'retry' } },
  USER_LLM_PROVIDER_GATEWAY_ERROR: { ownership: 'user_llm_provider', retryable: true, resolution: { kind: 'retry' } },
  USER_LLM_PROVIDER_TIMEOUT: {
    ownership: 'user_llm_provider',
    retryable: true,
    resolution: { kind: 'allow_more_time' },
  },
  UNKNOWN_UPSTREAM_ERROR: { ownership: 'unknown_upstream', retryable: true, resolution: { kind: 'retry' } },
  WORKSPACE_PATH_RUNTIME_UNAVAILABLE: { ownership: 'kestui', retryable: false },
  // The agent itself is none the worse for it.
  USER_AGENT_FOLDER_UNTRUSTED: { ownership: 'kestui', retryable: false },
  KESTUI_DISK_FULL: { ownership: 'kestui', retryable: true, resolution: { kind: 'retry' } },
  KESTUI_DISK_NOT_WRITABLE: { ownership: 'kestui', retryable: true, resolution: { kind: 'retry' } },
  KESTUI_ADAPTER_MISSING: { ownership: 'kestui', retryable: true },
  KESTUI_TOO_MANY_FILES: { ownership: 'kestui', retryable: true, resolution: { kind: 'retry' } },
  KESTUI_STREAM_BROKEN: { ownership: 'kestui', retryable: true, resolution: { kind: 'retry' } },
  KESTUI_TEAM_RESUMES: { ownership: 'kestui' },
  KESTUI_INTERNAL_ERROR: {
    ownership: 'kestui',
    retryable: true,
    resolution: { kind: 'send_feedback', target: 'feedback' },
  },
} satisfies Record<string, Advice>;

type FailureCode = keyof typeof ADVICE_BY_CODE;

const RESOURCE_NOT_FOUND = -32002;

const CODE_BY_RPC_CODE: Record<number, FailureCode> = {
  [-32700]: 'USER_AGENT_PROTOCOL_PARSE_ERROR',
  [-32600]: 'USER_AGENT_INVALID_REQUEST',
  [-32601]: 'USER_AGENT_UNSUPPORTED_METHOD',
  [-32602]: 'USER_AGENT_INVALID_PARAMS',
  [-32000]: 'USER_AGENT_AUTH_REQUIRED',
  [RESOURCE_NOT_FOUND]: 'USER_AGENT_RESOURCE_NOT_FOUND',
  [-32003]: 'USER_LLM_PROVIDER_RATE_LIMITED',
  // Some agents pass on the HTTP status of their provider.
  401: 'USER_AGENT_AUTH_REQUIRED',
};

/** For the many failures that agents call internal. */
const CODE_BY_WORDS: [RegExp, FailureCode][] = [
  [
    /(^|[\s:("])401\b(?![.:/-]\d)|unauthori[sz]ed|(invalid|incorrect).{0,3}api.key|api.key.not.valid|could not load the default credentials/i,
    'USER_AGENT_AUTH_REQUIRED',
  ],
  [/credit balance|billing/i, 'USER_LLM_PROVIDER_BILLING_REQUIRED'],
  [/(usage|rate).limit|\bquota\b/i, 'USER_LLM_PROVIDER_RATE_LIMITED'],
  [/overloaded|server_error/i, 'USER_LLM_PROVIDER_GATEWAY_ERROR'],
  // What our adapters say of a program that lacks what they need.
  [/is too old|^invalid request: unknown variant/im, 'USER_AGENT_OUTDATED'],
  // An adapter outlives the program that it speaks for.
  [/process (has )?exited/i, 'USER_AGENT_DISCONNECTED'],
];

/** Why an agent could not start or go on, in the form that windows draw as an error card. */
export class AgentFailure extends Error {
  override readonly name = 'AgentFailure';
  readonly info: TipErrorInfo;

  constructor(info: TipErrorInfo) {
    super(info.message);
    this.info = info;
  }
}

export function agentFailure(
  code: FailureCode,
  message: string,
  more: Pick<TipErrorInfo, 'detail' | 'workspacePath'> = {},
): AgentFailure {
  const feedback_recommended = code === 'KESTUI_INTERNAL_ERROR';
  return new AgentFailure({ message, code, ...ADVICE_BY_CODE[code], feedback_recommended, ...more });
}

/** Whether the agent itself answered a request with this error. */
export function isAgentRefusal(error: unknown): error is Error & { code: number; data?: unknown } {
  return error instanceof Error && error.name === 'RequestError';
}

/** Whether the agent says that it has no such session, which it once had. */
export function isSessionLost(error: unknown, sessionId: string): boolean {
  if (!isAgentRefusal(error)) return false;
  const words = JSON.stringify([error.message, error.data]);
  // Codex calls it an internal error.
  return words.includes(sessionId) && (error.code === RESOURCE_NOT_FOUND || words.includes('thread not found'));
}

export function describeFailure(error: unknown): TipErrorInfo {
  if (error instanceof AgentFailure) return error.info;
  if (isAgentRefusal(error)) return describeRefusal(error);
  const diskFailure = findDiskFailure(error);
  if (diskFailure) return agentFailure(`KESTUI_${diskFailure}`, DISK_MESSAGES[diskFailure]).info;
  console.error('[acp] Unexpected failure:', error);
  return agentFailure('KESTUI_INTERNAL_ERROR', errorMessage(error)).info;
}

export function needsSignIn({ code }: TipErrorInfo): boolean {
  return code === 'USER_AGENT_AUTH_REQUIRED';
}

export function sayAll({ message, detail }: TipErrorInfo): string {
  return [message, detail].filter(Boolean).join('\n');
}

export function withSignInHint(failure: TipErrorInfo, hint: string | undefined): TipErrorInfo {
  if (!hint || !needsSignIn(failure)) return failure;
  return { ...failure, detail: `${failure.detail ?? failure.message}\n${hint}` };
}

/** Many agents answer "Internal error" and put the real reason into the data. */
function describeRefusal({ code: rpcCode, message: title, data }: Error & { code: number; data?: unknown }) {
  const reason = isRecord(data) ? (data.message ?? data.details ?? data) : data;
  const isSaid = typeof reason === 'string' && reason !== '';
  const message = isSaid && /^internal error$/i.test(title) ? reason : title;
  const detail = isSaid ? reason : JSON.stringify(reason ?? undefined);
  const words = `${title}\n${detail}`;
  const diskFailure = findDiskFailure(words);
  if (diskFailure) return agentFailure(`KESTUI_${diskFailure}`, DISK_MESSAGES[diskFailure], { detail }).info;
  const code =
    CODE_BY_RPC_CODE[rpcCode] ??
    CODE_BY_WORDS.find(([pattern]) => pattern.test(words))?.[1] ??
    'UNKNOWN_UPSTREAM_ERROR';
  // The data of a request to sign in lists the ways to do it, in a form that is not for people.
  return agentFailure(code, message, { detail: isSaid || code !== 'USER_AGENT_AUTH_REQUIRED' ? detail : undefined })
    .info;
}
