import { stat } from 'node:fs/promises';
import { basename, dirname, join, matchesGlob, relative } from 'node:path';
import { createContext, Script } from 'node:vm';
import { z } from 'zod';
import { isInside } from '../../../base/folders.ts';
import { type Exclusions, isExcluded, readExclusions } from '../../../data/files/exclusions.ts';
import { walkFolders } from '../../../data/files/walk.ts';
import { defineTool } from './tool.ts';
import { locate, readText } from './workspace.ts';

const MAX_RESULTS = 200;
const MAX_LINE_LENGTH = 300;
const MATCH_TIMEOUT_MS = 2_000;

export const searchTool = defineTool(
  {
    name: 'Search',
    kind: 'search',
    description:
      'Find the lines that match a regular expression in the files below a folder, or, without a pattern, the files themselves. What Git ignores is searched only when path names it.',
    input: z.object({
      pattern: z.string().optional().describe('A JavaScript regular expression'),
      path: z.string().default('.').describe('The folder or file to search'),
      glob: z.string().optional().describe('Only files like this, such as "*.ts" or "src/**/*.md"'),
      ignore_case: z.boolean().default(false),
    }),
  },
  async ({ pattern, path: given, glob, ignore_case }, { workspace, signal }) => {
    const { root, shown, way, place } = await locate(workspace, given);
    const runLimited = createLimitedRunner();
    const regularExpression = pattern ? new RegExp(pattern, ignore_case ? 'i' : '') : undefined;
    const isWanted = (file: string) =>
      !glob || matchesGlob(glob.includes('/') ? relative(place.path, file) : basename(file), glob);

    async function findIn(file: string): Promise<string[]> {
      const name = join(way, relative(place.path, file));
      if (!regularExpression) return [name];
      // Binary, huge and unreadable files hold no lines to find.
      const { text } = await readText(file).catch(() => ({ text: '' }));
      return text ? runLimited(() => findLines(text, regularExpression)).map((line) => `${name}:${line}`) : [];
    }

    return {
      title: `Search ${shown} for ${pattern || glob || 'files'}`,
      reach: { type: 'read', ...place, onlyNames: !regularExpression },
      async run() {
        const results: string[] = [];
        const isFolder = (await stat(place.path)).isDirectory();
        for await (const files of isFolder ? walk(place.path, root) : [[place.path]]) {
          for (const file of runLimited(() => files.filter(isWanted))) {
            signal.throwIfAborted();
            const found = await findIn(file);
            results.push(...found.slice(0, MAX_RESULTS + 1));
            if (results.length > MAX_RESULTS) return `${results.slice(0, MAX_RESULTS).join('\n')}\n[There are more]`;
          }
        }
        return results.join('\n') || '[Nothing found]';
      },
    };
  },
);

/** The files of each folder. Links are not followed: they could lead out of the folder that was approved. */
async function* walk(top: string, root: string): AsyncGenerator<string[]> {
  for await (const { path, entries, exclusions } of walkFolders(top, { inherited: await exclusionsAbove(top, root) })) {
    yield entries
      .filter((entry) => entry.isFile() && !isExcluded(path, entry.name, false, exclusions))
      .map(({ name }) => join(path, name));
  }
}

/** None for a folder that is itself excluded: it was named, so it is meant. */
async function exclusionsAbove(folder: string, root: string): Promise<Exclusions | undefined> {
  if (folder === root || !isInside(root, folder)) return undefined;
  const above = await readExclusions(root, dirname(folder));
  return isExcluded(dirname(folder), basename(folder), true, above) ? [] : above;
}

function findLines(text: string, pattern: RegExp): string[] {
  return text
    .split(/\r?\n/)
    .flatMap((line, index) => (pattern.test(line) ? `${index + 1}: ${line.slice(0, MAX_LINE_LENGTH)}` : []));
}

/** A pattern can take for ever, and this process serves other conversations too. Only a script can be interrupted. */
function createLimitedRunner() {
  const script = new Script('work()');
  const context = createContext();
  return <Result>(work: () => Result): Result => {
    context.work = work;
    return script.runInContext(context, { timeout: MATCH_TIMEOUT_MS });
  };
}
