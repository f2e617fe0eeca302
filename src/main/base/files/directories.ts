import { constants, existsSync, lstatSync, mkdirSync, rmSync, type Stats } from 'node:fs';
import { copyFile, mkdir, readdir, realpath, stat, unlink } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve, sep } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';

/**
 * Makes the path a folder; a file gives way. Throws on a link that leads nowhere: the disk with the data may only be away,
 * and an empty folder in the link's place would pass for the loss of it all.
 */
export function ensureDirectory(path: string): void {
  const found = lookAt(path);
  if (found?.isSymbolicLink() && !existsSync(path)) throw new Error(`Startup directory is unavailable: ${path}`);
  if (found?.isFile()) rmSync(path);
  mkdirSync(path, { recursive: true });
}

/** What is at the path itself, links not followed. */
export function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    // Whatever keeps us from looking shows again, and more clearly, when the caller creates the path.
    return undefined;
  }
}

export async function copyDirectoryRecursively(source: string, target: string, { overwrite = true } = {}) {
  // Links are resolved first: a target that reaches into the source through one would be copied without end.
  const [from, to] = await Promise.all([realLocation(source), realLocation(target)]);
  if (comparable(from) === comparable(to)) throw new Error(`Cannot copy directory into itself: ${source}`);
  if (isInside(to, from)) throw new Error(`Cannot copy directory into its subdirectory: ${source} -> ${target}`);
  if (isInside(from, to)) throw new Error(`Cannot copy parent directory into child directory: ${source} -> ${target}`);
  await copyTree(from, to, overwrite, [to]);
}

/** Whether both trees have the same names and kinds at every level. Contents are not compared. */
export async function verifyDirectoryFiles(a: string, b: string, { compareSizes = false } = {}): Promise<boolean> {
  if (!existsSync(a) || !existsSync(b)) return false;
  try {
    return await treesMatch(a, b, compareSizes);
  } catch (error) {
    console.warn('[Orvel Rure] Error verifying directory files:', error);
    return false;
  }
}

/** @public Copies files into a folder and answers where they are now. Sources in `<cacheDir>/temp` are moved. */
export async function copyFilesToDirectory(
  directory: string,
  files: readonly string[] = [],
  skipCleanup = false,
  cacheDir?: string,
): Promise<string[]> {
  const results: string[] = [];
  for (const file of files) {
    const source = resolve(file);
    if (!existsSync(source)) {
      console.warn(`[Orvel Rure] Source file does not exist, skipping: ${source}`);
      console.warn(`[Orvel Rure] Original path: ${file}`);
    } else if (isInside(source, directory)) {
      results.push(source);
    } else {
      const copy = await copyUnderFreeName(source, directory);
      if (copy === undefined) continue;
      results.push(copy);
      if (!skipCleanup && cacheDir && isInside(source, join(cacheDir, 'temp'))) {
        await unlink(source).catch((error) => console.warn(`Failed to cleanup temp file ${source}:`, error));
      }
    }
  }
  return results;
}

/** `visited` holds the real folders on the way here, so that a link back to one of them ends the walk. */
async function copyTree(source: string, target: string, overwrite: boolean, visited: string[]): Promise<void> {
  const real = await realpath(source);
  if (visited.includes(real)) throw new Error(`Cannot copy a directory that links to itself: ${source}`);
  await mkdir(target, { recursive: true });
  for (const name of await readdir(source)) {
    const [from, to] = [join(source, name), join(target, name)];
    if ((await stat(from)).isDirectory()) await copyTree(from, to, overwrite, [...visited, real]);
    else if (overwrite || !existsSync(to)) await copyFile(from, to);
  }
}

async function treesMatch(a: string, b: string, compareSizes: boolean): Promise<boolean> {
  const [names, otherNames] = await Promise.all([readdir(a), readdir(b)]);
  if (names.length !== otherNames.length || new Set([...names, ...otherNames]).size !== names.length) return false;
  for (const name of names) {
    const [first, second] = await Promise.all([stat(join(a, name)), stat(join(b, name))]);
    if (first.isDirectory() !== second.isDirectory()) return false;
    if (first.isDirectory()) {
      if (!(await treesMatch(join(a, name), join(b, name), compareSizes))) return false;
    } else if (compareSizes && first.size !== second.size) return false;
  }
  return true;
}

async function copyUnderFreeName(source: string, directory: string): Promise<string | undefined> {
  const extension = extname(source);
  let target = join(directory, basename(source));
  for (let stamp = Date.now(); ; stamp++) {
    try {
      await copyFile(source, target, constants.COPYFILE_EXCL);
      return target;
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) {
        console.error(`[Orvel Rure] Failed to copy file from ${source} to ${target}:`, error);
        return undefined;
      }
      target = join(directory, `${basename(source, extension)}_${stamp}${extension}`);
    }
  }
}

/** Where a path really is, or will be once its missing last parts are created. */
async function realLocation(path: string): Promise<string> {
  const absolute = resolve(path);
  if (existsSync(absolute)) return realpath(absolute);
  const parent = dirname(absolute);
  return parent === absolute ? absolute : join(await realLocation(parent), basename(absolute));
}

function isInside(path: string, directory: string): boolean {
  const prefix = comparable(directory);
  return comparable(path).startsWith(prefix.endsWith(sep) ? prefix : prefix + sep);
}

function comparable(path: string): string {
  return process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path);
}
