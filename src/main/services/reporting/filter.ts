import type { Event } from '@sentry/core';
import { redactErrorText } from '../../../common/redact-error.ts';

const MAX_DEPTH = 6;
const MAX_MESSAGE_LENGTH = 300;
const GPU_CRASH_DROP_PATTERNS = [
  'gpu-process',
  'GPU process',
  'GpuProcessHost',
  'IntentionallyCrashBrowserForUnusableGpu',
];
/** Errors that merely follow from a backend that is not there. */
const BACKEND_STARTUP_SECONDARY_DROP_PATTERNS = [
  'globalThis.__backendPort unset',
  'window.__backendPort',
  'Failed to fetch',
  'ECONNREFUSED',
];
/** Up to the last such mark, since what is quoted may hold more of them. */
const QUOTATION = /(?<!\w)(["'`])(?:([\w$.-]{1,40})\1(?!\w)|.*\1|.*)/g;

export function isWorthSending(event: Event, hasStartFailed = false): boolean {
  const { tags = {} } = event;
  const texts = collectEventSearchText(event);
  const mentions = (patterns: string[]) => texts.some((text) => patterns.some((pattern) => text.includes(pattern)));
  if (tags['event.process'] === 'gpu' || mentions(GPU_CRASH_DROP_PATTERNS)) return false;

  const isWanted =
    tags['kestui.failure'] === 'backend_startup' ||
    tags.type === 'user-feedback' ||
    tags['kestui.installation_integrity.user_report'] === 'true';
  return isWanted || !hasStartFailed || !mentions(BACKEND_STARTUP_SECONDARY_DROP_PATTERNS);
}

export function collectEventSearchText({ message, exception, contexts, extra }: Event): string[] {
  const exceptions = exception?.values ?? [];
  const list = [
    message,
    ...exceptions.flatMap(({ value, stacktrace }) => [
      value,
      ...(stacktrace?.frames ?? []).map((frame) => frame.function),
    ]),
  ].filter((text) => typeof text === 'string');
  collectStringLeaves(contexts, list);
  collectStringLeaves(extra, list);
  return list;
}

export function collectStringLeaves(value: unknown, list: string[], depth = 0, seen = new Set<object>()): void {
  if (typeof value === 'string') list.push(value);
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH || seen.has(value)) return;
  seen.add(value);
  for (const child of Object.values(value)) collectStringLeaves(child, list, depth + 1, seen);
}

/** What may leave the machine: no keys, tokens or user names, and none of the data that an error choked on. */
export function withoutPrivateData<Report extends Event>(event: Report): Report {
  const { sdkProcessingMetadata: _, request: _request, breadcrumbs: _breadcrumbs, ...kept } = event;
  const report: Report = JSON.parse(
    JSON.stringify(kept, (key, value: unknown) => {
      // Where the client puts a thrown value that is no error.
      if (key === '__serialized__') return undefined;
      return typeof value === 'string' ? redactErrorText(value) : value;
    }),
  );
  report.message &&= withoutQuotations(report.message);
  for (const exception of report.exception?.values ?? []) exception.value &&= withoutQuotations(exception.value);
  return report;
}

/** Errors quote their input, which may be a conversation. A single name, as of a property, stays. */
function withoutQuotations(message: string): string {
  const [firstLine = ''] = message.split('\n');
  return firstLine
    .replace(/[{[]\s*["{[].*/, '[data]')
    .replace(QUOTATION, (quotation, _mark, name?: string) => (name ? quotation : '[text]'))
    .slice(0, MAX_MESSAGE_LENGTH);
}
