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

const HARMLESS_REDIRECTION = /[ \t](2>&1|[12]?>[ \t]*\/dev\/null)(?=[\s;&|]|$)/g;
// Substitutions hide a program, and a redirection can reach any file.
const HIDING = process.platform === 'win32' ? /[`$()<>%^:]/ : /[`$()<>]/;
// Absolute paths, also behind an option's letter, "..", "~", what a shell expands to them, and `cd` to the home folder.
const LEAVING = /(^|[\s=:,;&|])\/|(^|\s)-\S*\/|\.[.*?[]|[~{]|\bcd(?!\s+[^\s;&|-])/;

/**
 * "Always" covers other arguments only of programs that do no more than read, and only within the workspace, as for
 * any reading. It covers any other command to the letter.
 */
export function grantsToRun(command: string, workspace: string): string[] {
  const line = command.replace(HARMLESS_REDIRECTION, '');
  const steps = line.split(/[;&|\r\n]+/).filter((step) => step.trim());
  const programs = steps.map((step) => step.replace(/^[ \t]*([^ \t]*).*/s, '$1'));
  const isPlain =
    programs.length > 0 &&
    programs.every((program) => READERS.has(program)) &&
    !HIDING.test(line) &&
    // Within quotes and comments a separator separates nothing.
    !(steps.length > 1 && /['"\\#]/.test(line)) &&
    !LEAVING.test(asRelative(line, workspace));
  return isPlain ? programs.map((program) => `program:${program}`) : [`command:${command}`];
}

/** Without the quotes, and with "." for the workspace. */
function asRelative(line: string, workspace: string): string {
  return line
    .replace(/["']/g, '')
    .replaceAll('\\', process.platform === 'win32' ? '/' : '')
    .split(workspace)
    .reduce((before, after) => `${before}${/^([\s/]|$)/.test(after) ? '.' : workspace}${after}`);
}
