/** A command line for the shell of Windows, which gets it as text and answers in UTF-8. */
export function toWindowsLine(command: string): string {
  const line = command.trim();
  // The shell would run the first line, drop the others without a word, and call that a success.
  if (line.includes('\n')) {
    throw new Error('cmd.exe runs only the first line. Join the lines with "&&", or write a .cmd file and run that.');
  }
  // In the console's own code page, names with accents would arrive garbled.
  return `chcp 65001 >nul & ${line}`;
}
