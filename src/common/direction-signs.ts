/** Writes out the signs that turn the direction of writing. With them, a command reads as another than the one that runs. */
export function showDirectionSigns(text: string): string {
  return text.replace(
    /[\u202A-\u202E\u2066-\u2069]/g,
    (sign) => `[U+${sign.charCodeAt(0).toString(16).toUpperCase()}]`,
  );
}
