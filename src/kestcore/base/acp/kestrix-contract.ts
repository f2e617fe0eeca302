/**
 * What the backend and the kestrix engine agree on beyond the Agent Client Protocol (version 1).
 *
 * The engine is started like any agent and serves many sessions in one process. It supports session/new, /resume,
 * /fork, /close, /delete, /set_config_option, /prompt and /cancel, and uses neither the client's files nor its
 * terminals. Everything of our own travels in `_meta.kestrix`, so a key is never in an argument list or an
 * environment, where the commands that the engine runs could read it.
 *
 * Usage: the answer to a prompt carries `usage`, the provider's counts summed over the turn. After each model call a
 * "usage_update" tells the tokens in the context; its `size` is 0 when the provider names no context limit.
 */
import { z } from 'zod';
import { isRecord } from '../../../common/values.ts';

export const KESTRIX_MODES = ['default', 'auto_edit', 'yolo'] as const;
export type KestrixMode = (typeof KESTRIX_MODES)[number];

export const KESTRIX_MODE_CHOICES: { value: KestrixMode; name: string; description: string }[] = [
  { value: 'default', name: 'Default', description: 'You approve tool operations that require permission.' },
  { value: 'auto_edit', name: 'Auto Edit', description: 'Edits in the workspace run; commands and other tools ask.' },
  { value: 'yolo', name: 'YOLO', description: 'Every tool operation runs without asking.' },
];

export const MODE_OPTION_ID = 'mode';
export const THOUGHT_LEVEL_OPTION_ID = 'thought_level';

export const modelChoiceSchema = z.object({
  protocol: z.enum(['openai-compatible', 'openai-chat', 'openai-responses', 'anthropic', 'gemini']),
  name: z.string(),
});

/** Enough of a model to tell its options; holds no secret. */
export type ModelChoice = z.infer<typeof modelChoiceSchema>;

const modelAccessSchema = modelChoiceSchema.extend({
  baseUrl: z.string(),
  /** Requests go to `baseUrl` as it is, with no path appended. */
  isFullUrl: z.boolean(),
  /** Tried in turn when one is refused. Empty for a local server that needs none. */
  apiKeys: z.array(z.string()),
  imageInput: z.enum(['auto', 'on', 'off']),
  contextLimit: z.number().optional(),
});

/** All that a request to a model needs; `ProviderService.accessTo` makes it. Never log or store it. */
export type ModelAccess = z.infer<typeof modelAccessSchema>;

export const sessionMetaSchema = z.object({
  /** Decides whether the session offers a thought level. */
  model: modelChoiceSchema.optional(),
  /** Only for session/fork: the copy ends with this turn. Without it the whole history is copied. */
  throughTurnId: z.string().optional(),
});

export const promptMetaSchema = z.object({
  model: modelAccessSchema,
  /** Names this turn as a point to fork at. */
  turnId: z.string().optional(),
  /** The assistant's rules and skills. They join the system prompt of this turn, so send them with every prompt. */
  rules: z.string().optional(),
  /** The files and folders that the rules tell the model to read. Reading them needs no permission. */
  readablePaths: z.array(z.string()).optional(),
  /** The real paths of the folders that belong to the project. None is made anew once it is gone. */
  projectFolders: z.array(z.string()).optional(),
});

export type PromptMeta = z.infer<typeof promptMetaSchema>;

/** The `_meta` of session/new, session/resume and session/fork. A `ModelAccess` may be given: its keys are left out. */
export function sessionMeta({ model, throughTurnId }: z.infer<typeof sessionMetaSchema>) {
  return { kestrix: { model: model && { protocol: model.protocol, name: model.name }, throughTurnId } };
}

/** The `_meta` of every session/prompt. */
export function promptMeta(meta: PromptMeta) {
  return { kestrix: meta };
}

/**
 * Tells an open session that its conversation has another model. Answers `{ configOptions }`, the rebuilt list.
 * A prompt with another model does the same by itself and announces it with a "config_option_update".
 */
export const SELECT_MODEL_METHOD = '_kestrix/select_model';
export const selectModelSchema = z.object({ sessionId: z.string(), model: modelChoiceSchema });

/** Answers `{ approved }`: whether a "read" or "edit" in the workspace, or the "exec" of a command, would run unasked. */
export const CHECK_APPROVAL_METHOD = '_kestrix/check_approval';
export const checkApprovalSchema = z.object({
  sessionId: z.string(),
  action: z.string(),
  command: z.string().optional(),
});

/** Answers `{ isWorking }`: whether a command of the session still runs in the background. */
export const IS_WORKING_METHOD = '_kestrix/is_working';
export const isWorkingSchema = z.object({ sessionId: z.string() });

/**
 * The `optionId`s of a permission request. An option's `name` is a locale key, and its `_meta.params` fills the
 * placeholders of that text. The request's tool call carries `kind`, `title`, `rawInput` and, for an edit, the diff.
 */
export type PermissionChoice =
  'proceed_once' | 'proceed_always' | 'proceed_always_tool' | 'proceed_always_server' | 'cancel';

/** The `_meta.kestrix` of a tool call, its updates and its permission request. */
const toolCallMetaSchema = z.object({
  /** "ReadFile", "WriteFile", "Edit", "ListDirectory", "Search", "Shell", or the name of an MCP tool. */
  name: z.string(),
  mcpServer: z.string().optional(),
  /** On a "failed" update: the call was declined or stopped, it did not go wrong. */
  isCancelled: z.boolean().optional(),
});

export type ToolCallMeta = z.infer<typeof toolCallMetaSchema>;

export function readToolCallMeta(meta: unknown): ToolCallMeta | undefined {
  return toolCallMetaSchema.safeParse(ownPart(meta)).data;
}

const mcpStatusesSchema = z.object({
  mcpStatuses: z.array(
    z.object({
      name: z.string(),
      status: z.enum(['loaded', 'failed', 'unsupported']),
      /** Why it failed, or which of its tools the model does not get. */
      reason: z.string().optional(),
      needs_auth: z.literal(true).optional(),
    }),
  ),
});

export type McpStatus = z.infer<typeof mcpStatusesSchema>['mcpStatuses'][number];

/** From the `_meta` of the answer that opens a session, or of a later "session_info_update": how its servers are. */
export function readMcpStatuses(meta: unknown): McpStatus[] | undefined {
  return mcpStatusesSchema.safeParse(ownPart(meta)).data?.mcpStatuses;
}

const retrySchema = z.object({
  /** The same for all attempts at one request. */
  episodeId: z.string(),
  attempts: z.number(),
  elapsedMs: z.number(),
});

export type Retry = z.infer<typeof retrySchema>;

/** From the `_meta` of a "notice" whose title tells why the engine is about to ask its provider again. */
export function readRetry(meta: unknown): Retry | undefined {
  return retrySchema.safeParse(ownPart(meta)).data;
}

const noticeMetaSchema = z.object({ code: z.enum(['CONTEXT_SHORTENED', 'MODEL_TAKES_NO_IMAGES']) });

/** The `_meta` of a "notice" for which windows have a text in the user's language. */
export function noticeMeta(code: z.infer<typeof noticeMetaSchema>['code']) {
  return { kestrix: { code } };
}

export function readNoticeCode(meta: unknown): string | undefined {
  return noticeMetaSchema.safeParse(ownPart(meta)).data?.code;
}

const providerFailureSchema = z.object({
  code: z.enum([
    'USER_LLM_PROVIDER_AUTH_FAILED',
    'USER_LLM_PROVIDER_CONFIG_ERROR',
    'USER_LLM_PROVIDER_MODEL_NOT_FOUND',
    'USER_LLM_PROVIDER_RATE_LIMITED',
    'USER_LLM_PROVIDER_TIMEOUT',
    'USER_LLM_PROVIDER_NETWORK_ERROR',
    'USER_LLM_PROVIDER_GATEWAY_ERROR',
    'USER_LLM_PROVIDER_PERMISSION_DENIED',
    'USER_LLM_PROVIDER_BILLING_REQUIRED',
    'USER_LLM_PROVIDER_UNSUPPORTED_MODEL',
    'USER_LLM_PROVIDER_ENDPOINT_NOT_FOUND',
    'USER_LLM_PROVIDER_INVALID_REQUEST',
    'USER_LLM_PROVIDER_INVALID_TOOL_SCHEMA',
    'USER_LLM_PROVIDER_CONTEXT_TOO_LARGE',
    'USER_LLM_PROVIDER_EMPTY_RESPONSE',
    'USER_LLM_PROVIDER_ENDLESS_RESPONSE',
    'KESTUI_STREAM_BROKEN',
  ]),
  /** The provider's own words, with every key taken out. */
  message: z.string(),
  retryable: z.boolean(),
  resolution: z.object({
    kind: z.enum([
      'retry',
      'check_provider_credentials',
      'check_provider_billing',
      'check_provider_base_url',
      'change_model',
      'reduce_context',
    ]),
    target: z.enum(['provider_settings', 'new_conversation']).optional(),
  }),
});

/** Has the field names of an "error" frame, whose `ownership` is then "user_llm_provider". */
export type ProviderFailure = z.infer<typeof providerFailureSchema>;

/** From the `data` of the error with which a prompt was answered; nothing when the provider was not the cause. */
export function readProviderFailure(errorData: unknown): ProviderFailure | undefined {
  return providerFailureSchema.safeParse(ownPart(errorData)).data;
}

export function ownPart(meta: unknown): unknown {
  return isRecord(meta) ? meta.kestrix : undefined;
}
