import { getHostApi } from '../../../common/host-interface.ts';
import { DEFAULT_LANGUAGE, normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';
import { getLocalTimeZone } from '../../../common/time-zone.ts';

const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];
const DATE: Intl.DateTimeFormatOptions = { year: 'numeric', month: 'numeric', day: 'numeric' };
const TIME: Intl.DateTimeFormatOptions = { hour: 'numeric', minute: 'numeric', second: 'numeric' };
const ZONE_LOOK_INTERVAL_MS = 1_000;
const zone = { name: getLocalTimeZone(), lookMs: Date.now() };

// Making a formatter costs far more than using one.
const getNumberFormat = cacheFormatters<Intl.NumberFormatOptions, Intl.NumberFormat>(Intl.NumberFormat);
const getDateTimeFormat = cacheFormatters<Intl.DateTimeFormatOptions, Intl.DateTimeFormat>(Intl.DateTimeFormat);

export function resolveFormatLocale(locale?: string): SupportedLanguage {
  return locale?.trim() ? normalizeLanguageCode(locale) : DEFAULT_LANGUAGE;
}

/** English is written everywhere, but "1/2" is the second of January only in America. */
function resolveDateLocale(locale?: string): string {
  const language = resolveFormatLocale(locale);
  const [, region] = /[_-]([A-Z]{2})\b/.exec(`${getHostApi()?.timeLocale} ${navigator.language}`) ?? [];
  return language === 'en-US' && region ? `en-${region}` : language;
}

/**
 * The time zone in which the laptop is now; a formatter keeps the one in which it was made. Asking for it takes as long
 * as making a formatter, so that is done once a second at most.
 */
export function followTimeZone(): string {
  if (Math.abs(Date.now() - zone.lookMs) >= ZONE_LOOK_INTERVAL_MS) {
    zone.name = getLocalTimeZone();
    zone.lookMs = Date.now();
  }
  return zone.name;
}

export function formatNumber(value: number, locale?: string, options: Intl.NumberFormatOptions = {}): string {
  return getNumberFormat(resolveFormatLocale(locale), options).format(value);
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
  return getDateTimeFormat(resolveDateLocale(locale), { timeZone: followTimeZone(), ...options }).format(time);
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
  return (locale: string, options: Options): Formatter => {
    const key = `${locale}|${JSON.stringify(options)}`;
    const formatter = cache.get(key) ?? new Create(locale, options);
    cache.set(key, formatter);
    return formatter;
  };
}
