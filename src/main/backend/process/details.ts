/** Diagnostic records come from anywhere, so each field is taken only when it is what it should be. */
export type Details = Record<string, unknown>;

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

export function textListOf(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : undefined;
}
