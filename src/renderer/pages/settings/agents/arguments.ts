/**
 * Arguments as one line. Quotes hold blanks together; a backslash is an ordinary character, as Windows paths need.
 * No shell ever sees the line.
 */

const ARGUMENT = /(?:"[^"]*"|'[^']*'|\S)+/g;
const QUOTED = /"([^"]*)"|'([^']*)'/g;

export function splitArguments(line: string): string[] {
  return (line.match(ARGUMENT) ?? []).map((argument) => argument.replace(QUOTED, '$1$2'));
}

export function joinArguments(args: readonly string[]): string {
  return args.map(quote).join(' ');
}

function quote(argument: string): string {
  if (/^[^\s"']+$/.test(argument)) return argument;
  return argument.includes('"') ? `'${argument.replaceAll("'", `'"'"'`)}'` : `"${argument}"`;
}
