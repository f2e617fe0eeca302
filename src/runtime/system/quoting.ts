/** Each turns a command into the one line that a system stores, so that it is read back as the same arguments. */

export function toShellLine(command: readonly string[]): string {
  return command.map((argument) => `'${argument.replaceAll("'", "'\\''")}'`).join(' ');
}

export function toWindowsLine(command: readonly string[]): string {
  // Backslashes count double only before a quote, the closing one included.
  return command.map((argument) => `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`).join(' ');
}

/** For "Exec" in a desktop entry, which is unescaped twice: as a text, then as a command line. */
export function toDesktopEntryLine(command: readonly string[]): string {
  // Some launchers split at blanks and know no quotes, so only what needs them gets them.
  const quote = (argument: string) =>
    /^[\w./:=-]+$/.test(argument) ? argument : `"${argument.replace(/["`$\\]/g, '\\$&')}"`;
  return command.map(quote).join(' ').replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('%', '%%');
}
