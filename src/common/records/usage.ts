export interface UsageCost {
  amount: number;
  currency: string;
}

export interface TokenBreakdown {
  input_tokens?: number;
  output_tokens?: number;
  thought_tokens?: number;
  cached_read_tokens?: number;
  cached_write_tokens?: number;
}

/** The agent's latest report: tokens in its context, the size of that context, and the cost so far. */
export interface ContextUsage {
  used: number;
  size: number;
  cost?: UsageCost;
  _meta?: TokenBreakdown;
}

/** The copy of the usage that a conversation keeps in its `extra`. */
export interface TokenUsage {
  total_tokens: number;
  cost?: UsageCost;
  breakdown?: TokenBreakdown;
}
