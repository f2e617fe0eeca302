const UUID_LENGTH = 36;

/** Random hex digits; from a length of 36 on, a UUID. */
export function generateId(length = 8): string {
  try {
    // A page served over plain HTTP has random bytes, but no `randomUUID`.
    if (length >= UUID_LENGTH && typeof crypto.randomUUID === 'function') return crypto.randomUUID();
    const bytes = crypto.getRandomValues(new Uint8Array(Math.ceil(length / 2)));
    return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
      .join('')
      .slice(0, length);
  } catch {
    // These ids guard nothing, so the clock will do where there is no random source.
    return Date.now().toString(36).repeat(2).slice(0, length);
  }
}
