import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** `using folder = createTemporaryFolder()` removes it when the test ends. */
export function createTemporaryFolder() {
  const path = realpathSync(mkdtempSync(join(tmpdir(), 'orvel-test-')));
  const remove = () => rmSync(path, { recursive: true, force: true, maxRetries: 5 });
  return { path, remove, [Symbol.dispose]: remove };
}

/** Writes each content to its path below `folder`, creating the folders on the way. */
export function writeFiles(folder: string, contents: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(contents)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
}
