import { existsSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Longer than an update waits for its restart: the former version may still run, though its files are gone. */
const KEPT_MS = 7 * 24 * 3_600_000;

/**
 * Each copy of the application keeps its compiled code under its own path in `shared`. Clears that of copies that are
 * gone, when they lay beside `ownPath` or beside a folder above it, as other versions do.
 */
export async function clearCompiledCode(shared: string, ownPath: string): Promise<void> {
  for (let [cache, folder] = [join(shared, ownPath.replace(':', '')), ownPath]; folder !== dirname(folder); ) {
    [cache, folder] = [dirname(cache), dirname(folder)];
    for (const name of await readdir(cache)) {
      const path = join(cache, name);
      if (existsSync(join(folder, name)) || (await stat(path)).mtimeMs > Date.now() - KEPT_MS) continue;
      await rm(path, { recursive: true, force: true });
    }
  }
}
