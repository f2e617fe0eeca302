/*
 * Works out where the executable for this platform lies in a cache folder named after the version,
 * and runs npm only if it is not there yet.
 */
import { execSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

const NAME = '@zed-industries/codex-acp';
const VERSION = '0.16.0';

/** Installs the adapter's npm package into the cache, and gives its executable for this platform. */
export function fetchCodexAdapter(): { executable: string; version: string } {
  const { platform, arch } = process;
  const folder = join(import.meta.dirname, '../../.cache', `codex-acp@${VERSION}`);
  const file = platform === 'win32' ? 'codex-acp.exe' : 'codex-acp';
  const executable = join(folder, 'node_modules', `${NAME}-${platform}-${arch}`, 'bin', file);
  if (!existsSync(executable)) {
    mkdirSync(folder, { recursive: true });
    // Runs no install scripts of the packages. If npm fails, execSync throws, so no path is
    // returned.
    execSync(`npm install --prefix . --ignore-scripts ${NAME}@${VERSION}`, { cwd: folder, stdio: 'inherit' });
  }
  return { executable, version: VERSION };
}
