import { stat } from 'node:fs/promises';
import { basename, dirname, join, matchesGlob, relative } from 'node:path';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { z } from 'zod';
import { hasErrorCode } from '../../../../common/values.ts';
import { isInside } from '../../../base/folders.ts';
import { type Exclusions, isExcluded, readExclusions } from '../../../data/files/exclusions.ts';
import { walkFolders } from '../../../data/files/walk.ts';
import { documentTypeOf } from '../../../data/office/text/read.ts';
import { defineTool } from './tool.ts';
import { decodeFile, locate } from './workspace.ts';

const MAX_RESULTS = 200;
const MAX_LINE_LENGTH = 300;
const MATCH_TIMEOUT_MS = 2_000;
/** Setting up the time limit takes far longer than searching a small file, so many share it. */
const [TEXTS_AT_ONCE, LENGTH_AT_ONCE] = [50, 1024 * 1024];
const MAX_UNREAD_NAMES = 20;

interface NamedText {
  name: string;
  text: string;
}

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

    return {
      title: `Search ${shown} for ${pattern || glob || 'files'}`,
      reach: { type: 'read', ...place, onlyNames: !regularExpression },
      async run() {
        const results: string[] = [];
        const unread: string[] = [];
        let texts: NamedText[] = [];
        let textLength = 0;

        async function searchTexts(): Promise<void> {
          if (!regularExpression) return;
          const batch = texts;
          [texts, textLength] = [[], 0];
          const search = (some: NamedText[]): void => {
            const found = runLimited(() => some.flatMap((each) => findLines(each, regularExpression)));
            results.push(...found.slice(0, MAX_RESULTS + 1));
          };
          try {
            search(batch);
          } catch (error) {
            if (!hasErrorCode(error, 'ERR_SCRIPT_EXECUTION_TIMEOUT') || batch.length === 1) throw error;
            // Each alone gets as long as all had together.
            for (const each of batch) {
              await nextTurnOfLoop();
              signal.throwIfAborted();
              search([each]);
            }
          }
        }

        async function take(file: string): Promise<void> {
          const name = join(way, relative(place.path, file));
          if (!regularExpression) return void results.push(name);
          // Pictures, programs and the like hold no lines to find.
          const text = await decodeFile(file).then(
            (read) => read?.text || (documentTypeOf(file) ? undefined : ''),
            () => undefined,
          );
          if (text === undefined) unread.push(name);
          if (text) texts.push({ name, text });
          textLength += text?.length ?? 0;
          if (texts.length === TEXTS_AT_ONCE || textLength > LENGTH_AT_ONCE) await searchTexts();
        }

        const tellFirst = () => `${results.slice(0, MAX_RESULTS).join('\n')}\n[There are more]`;

        const isFolder = (await stat(place.path)).isDirectory();
        for await (const files of isFolder ? walk(place.path, root) : [[place.path]]) {
          for (const file of glob ? runLimited(() => files.filter(isWanted)) : files) {
            signal.throwIfAborted();
            await take(file);
            if (results.length > MAX_RESULTS) return tellFirst();
          }
        }
        await searchTexts();
        if (results.length > MAX_RESULTS) return tellFirst();
        return [results.join('\n') || '[Nothing found]', describeUnread(unread)].filter(Boolean).join('\n');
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

/** The exclusions from above; none for a folder that is itself excluded: it was named, so it is meant. */
async function exclusionsAbove(folder: string, root: string): Promise<Exclusions | undefined> {
  if (folder === root || !isInside(root, folder)) return undefined;
  const above = await readExclusions(root, dirname(folder));
  return isExcluded(dirname(folder), basename(folder), true, above) ? [] : above;
}

function findLines({ name, text }: NamedText, pattern: RegExp): string[] {
  return text
    .split(/\r?\n/)
    .flatMap((line, index) => (pattern.test(line) ? `${name}:${index + 1}: ${line.slice(0, MAX_LINE_LENGTH)}` : []));
}

function describeUnread(names: readonly string[]): string {
  if (names.length === 0) return '';
  const rest = names.length - MAX_UNREAD_NAMES;
  const named = names.slice(0, MAX_UNREAD_NAMES).join(', ') + (rest > 0 ? ` and ${rest} more` : '');
  return `[Not searched, as they are documents, too large or unreadable: ${named}. ReadFile reads documents]`;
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
