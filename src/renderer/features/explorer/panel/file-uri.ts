/** Each segment is encoded whole: a "#", "?" or "%" in a folder's name would otherwise lead somewhere else. */
export function toFileUri(path: string): string {
  // Only on Windows does a backslash part the segments; elsewhere it may stand in a name.
  const slashed = path.startsWith('/') ? path : path.replaceAll('\\', '/');
  const encoded = slashed
    .split('/')
    .map(encodeURIComponent)
    .join('/')
    .replace(/^([a-z])%3A/i, '$1:');
  if (path.startsWith('\\\\')) return `file:${encoded}`;
  return `file://${encoded.startsWith('/') ? '' : '/'}${encoded}`;
}
