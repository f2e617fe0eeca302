const TAB_AS_SPACES = ' '.repeat(8);

/** A text as the drawing library holds it. */
export function normalizeText(text: string): string {
  return text.replace(/\r\n?/g, '\n').replaceAll('\t', TAB_AS_SPACES);
}

/** The text as it was edited, followed by the notes written around it. Nothing when that is the source again. */
export function composeText(source: string, edited: string, notes: readonly string[]): string | undefined {
  const isUntouched = edited === normalizeText(source);
  if (isUntouched && notes.length === 0) return undefined;
  // The library knows neither tabs nor carriage returns, and the file may depend on both.
  const usesTabs = source.includes('\t') && !source.includes(TAB_AS_SPACES);
  const body = isUntouched
    ? source.replaceAll('\r\n', '\n')
    : usesTabs
      ? edited.replaceAll(TAB_AS_SPACES, '\t')
      : edited;
  const text = notes.length === 0 ? body : `${[body.trimEnd(), ...notes].filter(Boolean).join('\n\n')}\n`;
  return source.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text;
}
