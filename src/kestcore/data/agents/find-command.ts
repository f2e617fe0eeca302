import { accessSync, constants, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, join } from 'node:path';

/** The absolute path of a program given by name or by path, as a shell with this PATH would find it. */
export function findCommand(command: string, searchPath = process.env.PATH ?? ''): string | undefined {
  const path = command.replace(/^~(?=[\\/])/, () => homedir());
  // A relative entry would be looked up in whatever folder we happen to run in.
  const folders = searchPath.split(delimiter).filter(isAbsolute);
  const places = isAbsolute(path) ? [path] : folders.map((folder) => join(folder, path));
  return places.flatMap(withExtensions).find(isProgram);
}

/** What a batch file of npm's starts, for a caller that uses no shell: Windows would refuse it the batch file. */
export function findBehindLauncher(path: string): string {
  if (!/\.cmd$/i.test(path)) return path;
  const target = /"%(?:~dp0|dp0%)\\([^"]+)"\s+%\*/i.exec(readFileSync(path, 'utf8'))?.[1];
  return target ? join(dirname(path), target) : path;
}

function withExtensions(path: string): string[] {
  if (process.platform !== 'win32') return [path];
  const extensions = (process.env.PATHEXT ?? '.EXE;.CMD;.BAT').toLowerCase().split(';');
  const hasOne = extensions.some((extension) => path.toLowerCase().endsWith(extension));
  return hasOne ? [path] : extensions.map((extension) => path + extension);
}

function isProgram(path: string): boolean {
  try {
    if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return false;
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    // What we may not look at or run is, for us, not there.
    return false;
  }
}
