import type { ContextUsage, TokenBreakdown, TokenUsage } from '../../../../common/records/usage.ts';

const TOKEN_BREAKDOWN_FIELDS = [
  'input_tokens',
  'output_tokens',
  'thought_tokens',
  'cached_read_tokens',
  'cached_write_tokens',
] as const;

export interface SessionUsage {
  tokenUsage?: TokenUsage;
  /** The size of the context window in tokens, when known. */
  contextLimit?: number;
}

export function toSessionUsage({ used, size, cost, _meta }: ContextUsage): SessionUsage {
  if (typeof used !== 'number') return {};
  const breakdown: TokenBreakdown = {};
  for (const field of TOKEN_BREAKDOWN_FIELDS) {
    const count = _meta?.[field];
    if (typeof count === 'number' && count >= 0) breakdown[field] = count;
  }
  const tokenUsage: TokenUsage = {
    total_tokens: used,
    ...(cost && cost.amount > 0 && { cost: { amount: cost.amount, currency: cost.currency || 'USD' } }),
    ...(Object.keys(breakdown).length > 0 && { breakdown }),
  };
  return { tokenUsage, contextLimit: size > 0 ? size : undefined };
}

/** A report that leaves out the cost, the breakdown or the window's size does not take them back. */
export function mergeUsage(earlier: SessionUsage, later: SessionUsage): SessionUsage {
  return {
    tokenUsage: later.tokenUsage ? { ...earlier.tokenUsage, ...later.tokenUsage } : earlier.tokenUsage,
    contextLimit: later.contextLimit ?? earlier.contextLimit,
  };
}

/** In a kept copy, a count of zero means that nothing has been reported yet. */
export function unlessUnused({ tokenUsage, contextLimit }: SessionUsage): SessionUsage {
  return { tokenUsage: tokenUsage?.total_tokens ? tokenUsage : undefined, contextLimit: contextLimit || undefined };
}
