import { DEFAULT_LANGUAGE, normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';

const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];
const DATE: Intl.DateTimeFormatOptions = { year: 'numeric', month: 'numeric', day: 'numeric' };
const TIME: Intl.DateTimeFormatOptions = { hour: 'numeric', minute: 'numeric', second: 'numeric' };

// Making a formatter costs far more than using one.
const getNumberFormat = cacheFormatters<Intl.NumberFormatOptions, Intl.NumberFormat>(Intl.NumberFormat);
const getDateTimeFormat = cacheFormatters<Intl.DateTimeFormatOptions, Intl.DateTimeFormat>(Intl.DateTimeFormat);

export function resolveFormatLocale(locale?: string): SupportedLanguage {
  return locale?.trim() ? normalizeLanguageCode(locale) : DEFAULT_LANGUAGE;
}

export function formatNumber(value: number, locale?: string, options: Intl.NumberFormatOptions = {}): string {
  return getNumberFormat(locale, options).format(value);
}

/** Agents name currencies of their own; such an amount is a number followed by the code. */
export function formatCurrency(
  value: number,
  currency: string,
  locale?: string,
  options: Intl.NumberFormatOptions = {},
): string {
  if (Intl.supportedValuesOf('currency').includes(currency.toUpperCase())) {
    return formatNumber(value, locale, { ...options, style: 'currency', currency });
  }
  const { maximumSignificantDigits, maximumFractionDigits = 4 } = options;
  const digits = maximumSignificantDigits
    ? { maximumSignificantDigits }
    : { minimumFractionDigits: maximumFractionDigits, maximumFractionDigits };
  return `${formatNumber(value, locale, digits)} ${currency}`;
}

export function formatDateTime(time: number | Date, locale?: string, options = { ...DATE, ...TIME }): string {
  return getDateTimeFormat(locale, options).format(time);
}

export function formatDate(time: number | Date, locale?: string, options = DATE): string {
  return formatDateTime(time, locale, options);
}

export function formatTime(time: number | Date, locale?: string, options = TIME): string {
  return formatDateTime(time, locale, options);
}

export function formatBytes(bytes: number, locale?: string, fractionDigits = 1): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  const unit = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), BYTE_UNITS.length - 1);
  return `${formatNumber(bytes / 1024 ** unit, locale, { maximumFractionDigits: fractionDigits })} ${BYTE_UNITS[unit]}`;
}

export function formatFileSize(bytes: number, fractionDigits = 2, locale?: string): string {
  return formatBytes(bytes, locale, fractionDigits);
}

export function formatBytesPerSecond(bytes: number, locale?: string): string {
  return `${formatBytes(bytes, locale)}/s`;
}

function cacheFormatters<Options, Formatter>(Create: new (locale: string, options: Options) => Formatter) {
  const cache = new Map<string, Formatter>();
  return (locale: string | undefined, options: Options): Formatter => {
    const resolved = resolveFormatLocale(locale);
    const key = `${resolved}|${JSON.stringify(options)}`;
    const formatter = cache.get(key) ?? new Create(resolved, options);
    cache.set(key, formatter);
    return formatter;
  };
}
