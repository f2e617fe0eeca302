/*
 * Turns token counts, cost and breakdown into the translated lines of the usage card, and sorts a
 * share into a warning level. The headline depends on whether a limit is known; cost and breakdown
 * follow only when there is something to tell. Numbers go through the shared formatters, so they
 * fit the given language.
 */
import type { TFunction } from 'i18next';
import type { TokenBreakdown, TokenUsage, UsageCost } from '../../../../common/records/usage.ts';
import { formatCurrency, formatNumber } from '../../../base/language/format.ts';

const SMALL_COST_THRESHOLD = 0.0001;
const ONE_DIGIT = { minimumFractionDigits: 1, maximumFractionDigits: 1 };
const NO_DIGITS = { maximumFractionDigits: 0 };

/** The lines of the usage card, the headline first. */
export function describeUsage(usage: TokenUsage, limit: number | undefined, t: TFunction, language: string): string[] {
  const tokens = formatTokenCount(usage.total_tokens, language);
  const lines: string[] = [];
  // A limit of 0 is treated like an unknown one, which also keeps the division below from a zero
  // divisor.
  if (limit) {
    const share = formatNumber(usage.total_tokens / limit, language, { style: 'percent', ...ONE_DIGIT });
    const size = formatTokenCount(limit, language, true);
    lines.push(`${share} · ${tokens} / ${size} ${t('conversation.contextUsage.contextUsed')}`);
  } else {
    lines.push(t('conversation.contextUsage.tokensUsed', { tokens }), t('conversation.contextUsage.windowUnknown'));
  }
  if (usage.cost)
    lines.push(`${t('conversation.contextUsage.sessionCost')} ≈ ${formatUsageCost(usage.cost, language)}`);
  const breakdown = describeBreakdown(usage.breakdown ?? {}, t, language);
  return breakdown ? [...lines, breakdown] : lines;
}

export function getUsageLevel(share: number): 'normal' | 'warning' | 'danger' {
  // The higher threshold has to be tested first, or a share of 0.95 would end as a warning.
  if (share > 0.9) return 'danger';
  return share > 0.7 ? 'warning' : 'normal';
}

/** In whole mode a round figure goes without its fraction: "128K". */
function formatTokenCount(count: number, language: string, wholeMode = false): string {
  if (count < 1000) return formatNumber(count, language, NO_DIGITS);
  const [value, suffix] = count >= 1_000_000 ? [count / 1_000_000, 'M'] : [count / 1000, 'K'];
  // For a limit of 128_000 the value 128 reads "128.0" and becomes "128K"; 131_072 reads "131.1"
  // and keeps its digit.
  const isWhole = wholeMode && value.toFixed(1).endsWith('.0');
  return formatNumber(isWhole ? Math.floor(value) : value, language, isWhole ? NO_DIGITS : ONE_DIGIT) + suffix;
}

function formatUsageCost({ amount, currency }: UsageCost, language: string): string {
  // Four decimals would round 0.0000412 to zero, so such a cost gets two significant digits
  // instead: 0.000041.
  const isSmall = amount !== 0 && Math.abs(amount) < SMALL_COST_THRESHOLD;
  const digits = isSmall ? { maximumSignificantDigits: 2 } : { maximumFractionDigits: 4 };
  return formatCurrency(amount, currency, language, digits);
}

function describeBreakdown(breakdown: TokenBreakdown, t: TFunction, language: string): string {
  // Zero is kept for input and output, but `|| undefined` drops it for the cached and thought
  // counts. If no part remains, the joined text is empty and the caller adds no line.
  const parts: [label: string, count: number | undefined][] = [
    [t('conversation.contextUsage.input'), breakdown.input_tokens],
    [t('conversation.contextUsage.output'), breakdown.output_tokens],
    [t('conversation.contextUsage.cachedRead'), breakdown.cached_read_tokens || undefined],
    [t('conversation.contextUsage.cachedWrite'), breakdown.cached_write_tokens || undefined],
    [t('conversation.contextUsage.thought'), breakdown.thought_tokens || undefined],
  ];
  return parts
    .flatMap(([label, count]) => (count === undefined ? [] : `${label} ${formatTokenCount(count, language)}`))
    .join(' · ');
}
