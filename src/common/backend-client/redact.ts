import { isRecord } from '../values.ts';

const REDACTED = '[REDACTED]';
const MAX_DEPTH = 8;

// The environment and the original JSON of an agent or MCP server hold keys under names that we cannot foresee.
export const SENSITIVE_LOG_KEY_PATTERN =
  /api[_-]?key|authorization|(auth|access|refresh)[_-]?token|token$|secret|password|credential|^(answers|elicitation|env|env_override|original_json)$/i;

/** A copy without secrets. */
export function redactForLog(value: unknown, depth = 0): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (depth > MAX_DEPTH) return REDACTED;
  if (!isRecord(value)) return Object.values(value).map((item) => redactForLog(item, depth + 1));
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      SENSITIVE_LOG_KEY_PATTERN.test(key) ? REDACTED : redactForLog(item, depth + 1),
    ]),
  );
}

/** The beginning of a value's JSON text, without secrets. */
export function previewForLog(value: unknown, maxLength: number): string {
  return value === undefined ? '(no body)' : JSON.stringify(redactForLog(value)).slice(0, maxLength);
}
