import { isRecord } from '../../../common/values.ts';

/** The most readable text in any failure: a host answer's `msg`, the backend's own words, an error's message. */
export function getErrorMessage(value: unknown): string {
  if (isRecord(value)) {
    if (typeof value.msg === 'string') return value.msg;
    if (typeof value.backendMessage === 'string' && value.backendMessage.trim()) return value.backendMessage;
    if (typeof value.message === 'string') return value.message;
  }
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    // Circular values and big integers have no JSON text.
    return String(value);
  }
}
