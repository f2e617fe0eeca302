import { basename } from 'node:path';

// These run whatever they are given, so their name says nothing of what will happen.
const RUNNERS = new Set(
  [
    '. alias builtin call cmd command coproc do elif else enable eval exec export hash if source start then trap until while',
    'busybox chroot doas env find flock nice nohup parallel script setsid stdbuf su sudo time timeout watch xargs',
    'awk bun bunx deno gawk lua node npx osascript perl php powershell python ruby sed uvx',
  ].flatMap((line) => line.split(' ')),
);

const HARMLESS_REDIRECTION = /[ \t](2>&1|[12]?>[ \t]*\/dev\/null)(?=[\s;&|]|$)/g;
// Substitutions hide a program, and a redirection can reach any file.
const HIDING = process.platform === 'win32' ? /[`$()<>%^]/ : /[`$()<>]/;

/** "Always" covers the programs that a command runs. A command that is not plain to read is covered only to the letter. */
export function grantsToRun(command: string): string[] {
  const line = command.replace(HARMLESS_REDIRECTION, '');
  const steps = line.split(/[;&|\r\n]+/).filter((step) => step.trim());
  const programs = steps.map((step) => step.replace(/^[ \t]*([^ \t]*).*/s, '$1'));
  const isPlain =
    programs.length > 0 &&
    programs.every((program) => /^[\w./+-]+$/.test(program) && !isRunner(program)) &&
    !HIDING.test(line) &&
    // Within quotes and comments a separator separates nothing.
    !(steps.length > 1 && /['"\\#]/.test(line));
  return isPlain ? programs.map((program) => `program:${program}`) : [`command:${command}`];
}

function isRunner(program: string): boolean {
  const name = basename(program)
    .toLowerCase()
    .replace(/(?<=[a-z])[\d.]*(\.exe)?$/, '');
  return RUNNERS.has(name) || name.endsWith('sh');
}
