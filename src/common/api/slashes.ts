/**
 * Path helpers that work on text alone; stripping removes every slash at that end.
 */
export function normalizeSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

export function stripTrailingSlash(path: string): string {
  return path.replace(/\/+$/, '');
}

export function stripLeadingSlash(path: string): string {
  return path.replace(/^\/+/, '');
}
