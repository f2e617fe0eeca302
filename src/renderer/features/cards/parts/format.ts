/** A markdown code block that no text can break out of. */
export function toCodeFence(code: string, language = ''): string {
  const longestRun = (code.match(/`{3,}/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 2);
  const fence = '`'.repeat(longestRun + 1);
  return `${fence}${language}\n${code}\n${fence}`;
}

/** A text stays as it is; any other value of a record becomes indented JSON. */
export function formatValue(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}

export function joinLines(...lines: (string | false | undefined)[]): string {
  return lines.filter((line) => line && /\S/.test(line)).join('\n');
}
