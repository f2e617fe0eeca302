/**
 * Whatever their arguments are, these start no other program and write nothing that one would start. Many that look
 * harmless do: `git`, `tar` and `sort` take the name of a program among their options, and `npm` runs scripts.
 */
const READERS = new Set(
  [
    'basename cat cd cksum cmp column comm cut date df diff dirname du echo egrep expr false fgrep fold grep head id jq ls',
    'md5sum nl paste ps pwd readlink realpath rev seq sha1sum sha256sum sha512sum sleep stat tac tail test tr true uname',
    'wc which whoami',
    ...(process.platform === 'win32' ? ['dir findstr type where'] : []),
  ].flatMap((line) => line.split(' ')),
);

const IS_WINDOWS = process.platform === 'win32';
const HARMLESS_REDIRECTION = /[ \t](2>&1|[12]?>[ \t]*\/dev\/null)(?=[\s;&|]|$)/g;
// Substitutions hide a program, a redirection can reach any file, and a comment may hold half of a quotation.
const HIDING = IS_WINDOWS ? /["'`$()<>%^:]/ : /["'\\`$()<>#]/;
// Absolute paths, also behind an option's letter, "..", "~", what a shell expands to them, and `cd` to the home folder.
const LEAVING = /(^|[\s=:,;&|])\/|(^|\s)-\S*\/|\.[.*?[]|[~{]|\bcd(?!\s+[^\s;&|-])/;

// In the order in which a shell reads them. A comment ends the search, since what looks quoted in it is not.
const QUOTATION = /'([^']*)'|"((?:[^"\\$`]|\\[^\n])*)"|\\([^\n])|#.*/gs;
/** Means something to a shell, but not within quotes. There a comma stands for it, behind which a path may begin. */
const SPECIAL = /[\s;&|()<>*?[\]{}#$`"'\\]/g;

/**
 * "Always" covers other arguments only of programs that do no more than read, and only within the workspace, as for
 * any reading. It covers any other command to the letter.
 */
export function grantsToRun(command: string, workspace: string): string[] {
  const line = withoutQuotes(command).replace(HARMLESS_REDIRECTION, '');
  const steps = line.split(/[;&|\r\n]+/).filter((step) => step.trim());
  const programs = steps.map((step) => step.replace(/^[ \t]*([^ \t]*).*/s, '$1'));
  const isPlain =
    programs.length > 0 &&
    programs.every((program) => READERS.has(program)) &&
    !HIDING.test(line) &&
    !LEAVING.test(asRelative(line, workspace));
  return isPlain ? programs.map((program) => `program:${program}`) : [`command:${command}`];
}

/** What is still quoted afterwards was not understood. */
function withoutQuotes(command: string): string {
  if (IS_WINDOWS) return /[;&|\r\n]/.test(command) ? command : command.replace(/["']/g, '');
  return command.replace(QUOTATION, (whole, single?: string, double?: string, escaped?: string) =>
    whole.startsWith('#') ? '#' : (single ?? double ?? escaped ?? '').replace(SPECIAL, ','),
  );
}

/** With "." for the workspace. */
function asRelative(line: string, workspace: string): string {
  const root = IS_WINDOWS ? workspace.replaceAll('\\', '/') : workspace.replace(SPECIAL, ',');
  return (IS_WINDOWS ? line.replaceAll('\\', '/') : line)
    .split(root)
    .reduce((before, after) => `${before}${/^([ \t\n;&|/]|$)/.test(after) ? '.' : root}${after}`);
}
