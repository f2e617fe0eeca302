import { lstatSync, mkdirSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

const WRITABLE_FOR_OTHERS = 0o022;

/**
 * npm and other tools keep compiled code in a folder that all users of the machine share, and run what they find in it.
 * It belongs to whoever makes it first, so we do. Where another user was quicker, what we start keeps its code
 * elsewhere; only there, since the variable has every program keep code, and a test run measure its coverage less well.
 */
export function keepCodeCachePrivate(): void {
  const shared = join(tmpdir(), 'node-compile-cache');
  if (process.env.NODE_COMPILE_CACHE || !process.getuid) return;
  try {
    mkdirSync(shared, { mode: 0o700 });
  } catch {
    // There is one already, or no room for any.
  }
  const found = lstatSync(shared, { throwIfNoEntry: false });
  if (found?.isDirectory() && found.uid === process.getuid() && !(found.mode & WRITABLE_FOR_OTHERS)) return;
  process.env.NODE_COMPILE_CACHE = join(homedir(), '.cache/orvel-rure/tools');
}
