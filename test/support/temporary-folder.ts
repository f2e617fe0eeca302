import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** `using folder = createTemporaryFolder()` removes it when the test ends. */
export function createTemporaryFolder() {
  const path = realpathSync(mkdtempSync(join(tmpdir(), 'orvel-test-')));
  const remove = () => rmSync(path, { recursive: true, force: true, maxRetries: 5 });
  return { path, remove, [Symbol.dispose]: remove };
}
