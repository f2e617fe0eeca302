/** The fields of a JSON object; none when the text is anything else. */
export function parseRecord(text: string): Record<string, unknown> {
  try {
    return { ...JSON.parse(text) };
  } catch {
    // The caller finds its fields missing, and handles that anyway.
    return {};
  }
}

/** A system error's name, such as "ENOENT", or the exit code of a failed program. */
export function hasErrorCode(error: unknown, ...codes: unknown[]): boolean {
  return error instanceof Error && 'code' in error && codes.includes(error.code);
}
