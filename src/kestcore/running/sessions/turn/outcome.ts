import type { PromptResponse, StopReason, Usage } from '@agentclientprotocol/sdk/unstable';
import type { TipErrorInfo, TipsMessageContent } from '../../../../common/records/tip.ts';
import type { TokenBreakdown } from '../../../../common/records/usage.ts';
import { agentFailure } from '../../../base/acp/service.ts';

export type Outcome =
  | { state: 'ai_waiting_input'; answer: PromptResponse }
  | { state: 'stopped'; answer?: PromptResponse }
  | { state: 'error'; error: TipErrorInfo };

const EMPTY_TURN_CODES: Partial<Record<StopReason, string>> = {
  max_tokens: 'ACP_EMPTY_TURN_MAX_TOKENS',
  max_turn_requests: 'ACP_EMPTY_TURN_MAX_TURN_REQUESTS',
  refusal: 'ACP_EMPTY_TURN_REFUSAL',
};

export const INTERRUPTED = agentFailure(
  'KESTUI_STREAM_BROKEN',
  'The reply was interrupted because the application stopped',
).info;

export const FORCED_STOP_TIP: TipsMessageContent = {
  type: 'warning',
  code: 'AGENT_STOP_FORCED',
  content: 'The agent did not stop when asked, so its process was ended. It starts again with the next message.',
};

export function emptyTurnTip(reason: StopReason): TipsMessageContent {
  const code = EMPTY_TURN_CODES[reason] ?? 'ACP_EMPTY_TURN';
  return { type: 'warning', code, content: 'This request produced no visible reply.' };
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
