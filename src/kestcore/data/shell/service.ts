/*
 * Opens, reveals and copies things by starting other programs of the current platform. Each
 * operation takes from the program table a list of ways, best first; `runFirstWorking` goes
 * through them and `launch` decides whether one has worked. Paths are checked for existence before
 * a way is even built.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { FOLDER_TOOLS, type FolderTool, type Invocation, programsFor } from './programs.ts';

/** A program that is still running after this long has started; some run for as long as their window is open. */
const START_WATCH_MS = 1_500;

export type ShellService = ReturnType<typeof createShellService>;

/** Hands files, folders and addresses to the user's other programs, never through a shell. */
export function createShellService(findCommand: (command: string) => string | undefined) {
  const programs = programsFor(process.platform);

  // A way whose command is not found is skipped and leaves `problem` as it was, while a failed
  // launch replaces it. The final error thus tells of the last failure, and lists the programs
  // only if none was found.
  async function runFirstWorking(ways: Invocation[]): Promise<void> {
    let problem = `None of these programs is installed: ${ways.map((way) => way.command).join(', ')}`;
    for (const way of ways) {
      const program = findCommand(way.command);
      if (!program) continue;
      try {
        // The `await` matters: a bare `return` would let a rejection bypass the `catch`, and the
        // next way would not be tried.
        return await launch(program, way);
      } catch (error) {
        problem = errorMessage(error);
      }
    }
    throw new ApiError('INTERNAL_ERROR', problem);
  }

  return {
    openExternal: (url: string) => runFirstWorking(programs.open(new URL(url).href)),
    openFile: (path: string) => runFirstWorking(programs.open(existing(path))),
    showItemInFolder: (path: string) => runFirstWorking(programs.reveal(existing(path))),
    openFolderWith: (folder: string, tool: FolderTool) => runFirstWorking(programs[tool](existing(folder))),
    copyText: (text: string) => runFirstWorking(programs.copyText(text)),

    isToolInstalled(tool: string): boolean {
      const known = FOLDER_TOOLS.find((name) => name === tool);
      const commands = known ? programs[known]('').map((way) => way.command) : [tool];
      return commands.some((command) => findCommand(command) !== undefined);
    },
  };
}

function existing(path: string): string {
  if (!existsSync(path)) throw new ApiError('FILE_NOT_FOUND', `${path} does not exist`);
  return path;
}

/**
 * Whichever comes first settles the promise: an error, the exit, or 1.5 seconds of running. A
 * program that ends with code 7 after one second rejects, but after two seconds it already counts
 * as started.
 */
function launch(program: string, { command, args = [], cwd, input, isExitCodeMeaningless }: Invocation): Promise<void> {
  return new Promise((resolve, reject) => {
    // In a group of its own: what the user has opened must outlive the application.
    const child = spawn(program, args, { cwd, detached: true, stdio: [input ? 'pipe' : 'ignore', 'ignore', 'ignore'] });
    child.unref();
    // `stdin` is null unless there is input. A program that quits before reading it causes an
    // error on the pipe, which would be thrown if nobody listened.
    child.stdin?.on('error', reject).end(input);
    child.once('error', reject).once('exit', (code, signal) => {
      if (code === 0 || isExitCodeMeaningless) resolve();
      else reject(new Error(`${command} failed (${signal ?? `exit code ${code}`})`));
    });
    setTimeout(resolve, START_WATCH_MS).unref();
  });
}
