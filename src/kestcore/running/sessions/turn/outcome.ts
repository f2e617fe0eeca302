import { basename } from 'node:path';
import type { PromptResponse, StopReason, Usage } from '@agentclientprotocol/sdk/unstable';
import type { ConfigOption } from '../../../../common/records/config-option.ts';
import type { ApiConversation } from '../../../../common/records/conversation.ts';
import { withoutUploadSuffix } from '../../../../common/records/file.ts';
import type { TipErrorInfo, TipsMessageContent } from '../../../../common/records/tip.ts';
import type { ContextUsage, TokenBreakdown } from '../../../../common/records/usage.ts';
import { agentFailure } from '../../../base/acp/service.ts';

export type Outcome =
  | { state: 'ai_waiting_input'; answer: PromptResponse }
  | { state: 'stopped'; answer?: PromptResponse }
  | { state: 'error'; error: TipErrorInfo };

/** What ends a turn from outside: with an `error` it has failed, without one it was stopped, which a `tip` may explain. */
export interface Cut {
  error?: TipErrorInfo;
  tip?: TipsMessageContent;
}

const EMPTY_TURN_CODES: Partial<Record<StopReason, string>> = {
  max_tokens: 'ACP_EMPTY_TURN_MAX_TOKENS',
  max_turn_requests: 'ACP_EMPTY_TURN_MAX_TURN_REQUESTS',
  refusal: 'ACP_EMPTY_TURN_REFUSAL',
};

const CUT_SHORT_CODES: Partial<Record<StopReason, string>> = {
  max_tokens: 'TURN_MAX_TOKENS',
  max_turn_requests: 'TURN_MAX_REQUESTS',
};

const NEARLY_FULL = 0.9;

/** For a turn that the application's own end has cut off. A team finishes its work after the next start, unasked. */
export function interruptionOf(conversation: Pick<ApiConversation, 'extra'> | undefined): TipErrorInfo {
  const code = conversation?.extra.team_id ? 'KESTUI_TEAM_RESUMES' : 'KESTUI_STREAM_BROKEN';
  return agentFailure(code, 'The reply was interrupted because the application stopped').info;
}

/** The end of the application is a failure only when nobody has asked for it, and to a team a pause. */
export function cutByEnd(conversation: Pick<ApiConversation, 'extra'> | undefined, wasClosed: boolean): Cut {
  if (!wasClosed || conversation?.extra.team_id) return { error: interruptionOf(conversation) };
  return {
    tip: {
      type: 'info',
      code: 'TURN_CLOSED',
      content: 'The reply stopped when Orvel Rure was closed. Ask the agent to continue.',
    },
  };
}

export const FORCED_STOP_TIP: TipsMessageContent = {
  type: 'warning',
  code: 'AGENT_STOP_FORCED',
  content: 'The agent did not stop when asked, so its process was ended. It starts again with the next message.',
};

export const CONTEXT_CLEARED_TIP: TipsMessageContent = {
  type: 'info',
  code: 'CONTEXT_CLEARED',
  content: 'The agent begins with a clean context, and no longer knows what was said above.',
};

export const COMMAND_DONE_TIP: TipsMessageContent = { type: 'info', code: 'COMMAND_DONE', content: 'Done' };

export const SESSION_FORGOTTEN_TIP: TipsMessageContent = {
  type: 'info',
  code: 'SESSION_FORGOTTEN',
  content:
    'The agent has deleted its own record of this chat. It is told how the chat ends, but no longer knows the files that it had read.',
};

export function unreadablePictureTip(path: string): TipsMessageContent {
  const name = basename(withoutUploadSuffix(path));
  return {
    type: 'warning',
    code: 'PICTURE_UNREADABLE',
    params: { name },
    content: `${name} could not be opened, so the model does not see it. It may be damaged, far too large, or of another format than its name says. Save it anew as a PNG or JPEG and attach that.`,
  };
}

/** For a command that only switches Codex's planning on or off, as nothing else shows which holds. */
export function planModeTip(
  before: readonly ConfigOption[],
  now: readonly ConfigOption[],
): TipsMessageContent | undefined {
  const [former, present] = [before, now].map(
    (options) => options.find(({ id }) => id === 'collaboration_mode')?.current_value,
  );
  if (!former || !present || present === former) return undefined;
  return present === 'plan'
    ? { type: 'info', code: 'PLAN_MODE_ON', content: 'Plan mode is on. To switch it off, enter /plan again.' }
    : { type: 'info', code: 'PLAN_MODE_OFF', content: 'Plan mode is off.' };
}

/** For a turn in which the agent said nothing, with the likeliest reason. */
export function emptyTurnTip(reason: StopReason, usage?: ContextUsage, signInHint?: string): TipsMessageContent {
  const tip = { type: 'warning', content: 'This request produced no visible reply.' } as const;
  const code = EMPTY_TURN_CODES[reason];
  if (code) return { ...tip, code };
  if (usage?.size && usage.used / usage.size >= NEARLY_FULL) return { ...tip, code: 'ACP_EMPTY_TURN_TOKEN_LIMIT' };
  // An agent that has used tokens in this conversation was signed in.
  if (!signInHint || usage?.used) return { ...tip, code: 'ACP_EMPTY_TURN' };
  return { ...tip, code: 'ACP_EMPTY_TURN_NEEDS_AUTH', params: { hint: signInHint.replace(/\.$/, '') } };
}

/** For a turn that ended at a limit, and would else look finished. */
export function cutShortTip(reason: StopReason): TipsMessageContent | undefined {
  const code = CUT_SHORT_CODES[reason];
  return code ? { type: 'warning', code, content: 'The agent stopped at a limit before it had finished.' } : undefined;
}

export function toBreakdown(usage: Usage): TokenBreakdown {
  return {
    input_tokens: usage.inputTokens,
    output_tokens: usage.outputTokens,
    thought_tokens: usage.thoughtTokens ?? undefined,
    cached_read_tokens: usage.cachedReadTokens ?? undefined,
    cached_write_tokens: usage.cachedWriteTokens ?? undefined,
  };
}
