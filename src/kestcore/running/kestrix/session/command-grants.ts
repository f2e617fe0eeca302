import { resolve } from 'node:path';
import { isInside } from '../../../base/folders.ts';
import { followLinks } from '../../../data/files/service.ts';

/**
 * Programs that start no other, and tell of nothing but the files that their arguments name. Many that look harmless do
 * more: `test` runs what stands in an index, `ps` and `jq` show what programs have in their environment, and `git`,
 * `tar` and `sort` take the name of a program among their options.
 */
const READERS = new Set('basename cat cd cut dirname echo grep head ls pwd sleep tail tr wc which'.split(' '));

/**
 * What every shell reads in one way only: the end of a step, output thrown away, and words of plain signs or of quotes
 * within which nothing has a meaning.
 */
const TOKEN =
  /[ \t]*(?:(?<end>&&|\|\|?|[;\n])[ \t\n]*|(?:(?<=[ \t])(?:2>&1|[12]?>[ \t]*\/dev\/null)|(?<word>(?:[\p{L}\p{N}_.,:=@%+/-]|'[^'\n]*'|"(?:[^"\\$`\n]|\\[^"\\$`\n])*")+))(?=[ \t\n;&|]|$))/guy;

/** With these, the readers follow the links that they come upon, or take the names of files from a file. */
const FAR_REACHING = /^-(?!-)\S*[LR]|^--(de|f)/;

/**
 * "Always" covers other arguments only of programs that do no more than read, and only within the workspace, as for
 * any reading. It covers any other command to the letter, and so all that a shell could read in two ways.
 */
export async function grantsToRun(command: string, workspace: string): Promise<string[]> {
  const steps = process.platform === 'win32' ? [] : readSteps(command);
  const isPlain = steps.length > 0 && steps.every(([program = '']) => READERS.has(program));
  const staysInside = isPlain && (await staysWithin(workspace, steps).catch(() => false));
  return staysInside ? steps.map(([program]) => `program:${program}`) : [`command:${command}`];
}

/** The words of each step, as the shell passes them on. Nothing when any part was not understood. */
function readSteps(command: string): string[][] {
  const steps: string[][] = [[]];
  let length = 0;
  for (const { 0: token, groups: { end, word } = {} } of command.matchAll(TOKEN)) {
    length += token.length;
    if (end) steps.push([]);
    if (word) steps.at(-1)?.push(word.replace(/'([^']*)'|"([^"]*)"/g, (_, single, double) => single ?? double));
  }
  return length === command.length ? steps : [];
}

/** Any word may be the name of a file, and any file a link. Throws when the file system does not tell. */
async function staysWithin(workspace: string, steps: string[][]): Promise<boolean> {
  const root = await followLinks(workspace);
  const folders = [workspace];
  for (const [program, ...words] of steps) {
    for (const word of words) {
      if (FAR_REACHING.test(word)) return false;
      // An option may have a name at its end, as in `-fNAME` or `--exclude-from=NAME`.
      const names = word.startsWith('-') ? Array.from(word, (_, index) => word.slice(index)) : [word];
      if (names.some((name) => /(^|\/)\.\.(\/|$)/.test(name))) return false;
      const places = folders.flatMap((folder) => names.map((name) => followLinks(resolve(folder, name))));
      if (!(await Promise.all(places)).every((place) => isInside(root, place))) return false;
    }
    if (program !== 'cd') continue;
    const [folder, ...others] = words;
    // Alone it leads home, and with "-" to where the shell was before.
    if (!folder || folder.startsWith('-') || others.length > 0) return false;
    folders.push(...folders.map((from) => resolve(from, folder)));
  }
  return true;
}
