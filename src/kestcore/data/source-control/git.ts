import { execFile } from 'node:child_process';
import { devNull } from 'node:os';
import { SCM_ERROR_RETRYABLE, SCM_ERROR_UNSUPPORTED } from '../../../common/records/source-control.ts';
import { RpcError } from '../../../common/topic-protocol.ts';
import { findCommand } from '../agents/find-command.ts';

const MAX_OUTPUT_BYTES = 128 * 1024 * 1024;
const TIMEOUT_MS = 120_000;
const FILTER_KEYS = String.raw`^filter\..*\.(clean|smudge|process)$`;
const USER_SCOPES = ['system', 'global'];

/** Anybody may have written a repository's configuration and hooks, so nothing that they name is run. */
const SAFE_SETTINGS: Settings = [
  ['core.fsmonitor', 'false'],
  ['core.hooksPath', devNull],
  ['core.quotePath', 'false'],
  ['submodule.recurse', 'false'],
];

type Settings = [key: string, value: string][];

interface RunOptions {
  input?: string;
  /** Exit codes besides 0 that are an answer. */
  answers?: number[];
}

export type Git = (args: string[], options?: RunOptions) => Promise<string>;

export class GitError extends Error {
  override readonly name = 'GitError';
}

/** For commands that read no file's content. */
export function gitIn(folder: string, settings: Settings = []): Git {
  // By its full path: a bare name would also be looked for in the repository, on Windows.
  const program = findCommand('git');
  if (!program) throw new RpcError(SCM_ERROR_UNSUPPORTED, 'Git is not installed');
  const env = buildEnvironment([...SAFE_SETTINGS, ...settings]);
  const limits = { maxBuffer: MAX_OUTPUT_BYTES, timeout: TIMEOUT_MS };

  return (args, { input, answers = [] } = {}) =>
    new Promise((resolve, reject) => {
      const child = execFile(
        program,
        ['-C', folder, ...args],
        { env, windowsHide: true, ...limits },
        (error, out, said) => {
          if (!error || answers.includes(Number(error.code ?? Number.NaN))) return resolve(out);
          const message = said.trim() || error.message;
          const isPassing = error.killed || /\.lock': File exists/.test(message);
          reject(isPassing ? new RpcError(SCM_ERROR_RETRYABLE, message) : new GitError(message, { cause: error }));
        },
      );
      // A git that ends without reading has its exit code to say why.
      child.stdin?.on('error', () => {}).end(input);
    });
}

/**
 * For commands that read or write content, which passes through filters. The user's own stay; those that only the
 * repository defines are not run. To read, Git then does without. To write, it fails on such a file, since without its
 * filter it might be stored unencrypted or restored as rubbish.
 */
export async function openGit(root: string, purpose: 'read' | 'write'): Promise<Git> {
  const listed = await gitIn(root)(['config', '-z', '--show-scope', '--get-regexp', FILTER_KEYS], { answers: [1] });
  const trusted = new Map<string, string>();
  const settings: Settings = [];
  for (const [, scope = '', key = '', value = ''] of listed.matchAll(/([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g)) {
    if (USER_SCOPES.includes(scope)) trusted.set(key, value);
    else settings.push([key, trusted.get(key) ?? '']);
    if (!trusted.has(key)) settings.push([key.replace(/\w+$/, 'required'), String(purpose === 'write')]);
  }
  return gitIn(root, settings);
}

function buildEnvironment(settings: Settings): NodeJS.ProcessEnv {
  // Without GIT_DIR and its like, which would lead every call to one repository. What names the user's own files stays.
  const isKept = ([name]: [string, unknown]) => !/^GIT_(?!CONFIG_(GLOBAL|SYSTEM|NOSYSTEM)$|EXEC_PATH$)/.test(name);
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(isKept)),
    // Not with -c, which cannot carry a key that holds "=".
    ...Object.fromEntries(
      settings.flatMap(([key, value], index) => [
        [`GIT_CONFIG_KEY_${index}`, key],
        [`GIT_CONFIG_VALUE_${index}`, value],
      ]),
    ),
    GIT_CONFIG_COUNT: String(settings.length),
    GIT_LITERAL_PATHSPECS: '1',
    // A partial clone would fetch what it lacks, with the command that its configuration names.
    GIT_ALLOW_PROTOCOL: 'none',
    LC_ALL: 'C',
  };
}
