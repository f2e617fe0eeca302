import { resolveFormatLocale } from './format.ts';

const DAY_MS = 86_400_000;
const UNITS: [Intl.RelativeTimeFormatUnit, number][] = [
  ['year', 365 * DAY_MS],
  ['month', 30 * DAY_MS],
  ['day', DAY_MS],
  ['hour', 3_600_000],
  ['minute', 60_000],
];

const formatters = new Map<string | undefined, Intl.RelativeTimeFormat>();

/** "yesterday", "in 2 hours"; within a minute, "now". */
export function formatRelativeTime(timestamp: number, locale?: string, now = Date.now()): string {
  if (!Number.isFinite(timestamp)) return '';
  const formatter =
    formatters.get(locale) ?? new Intl.RelativeTimeFormat(resolveFormatLocale(locale), { numeric: 'auto' });
  formatters.set(locale, formatter);
  const difference = timestamp - now;
  const unit = UNITS.find(([, ms]) => Math.abs(difference) >= ms);
  return unit ? formatter.format(Math.round(difference / unit[1]), unit[0]) : formatter.format(0, 'second');
}
