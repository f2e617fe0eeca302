import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installation } from '../../src/main/platform/installation.ts';
import { fail, ROOT, runTool } from './run.ts';

const SOURCE_FOLDERS = ['public', 'src/common', 'src/locales', 'src/renderer'];
const SOURCE_FILES = ['package-lock.json', 'vite.config.ts'];

/** Builds the window's page, unless the last build was made from the same sources. */
export async function ensureWindowIsBuilt(): Promise<void> {
  const stamp = join(installation.pageFolder, '.sources');
  const fingerprint = fingerprintSources();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return;

  console.log('Building the window…');
  if (!(await runTool('vite', ['build', '--logLevel', 'warn']))) fail('The window could not be built.');
  writeFileSync(stamp, fingerprint);
}

function fingerprintSources(): string {
  const inFolders = SOURCE_FOLDERS.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((path) => join(folder, path)),
  );
  const hash = createHash('sha256');
  for (const path of [...SOURCE_FILES, ...inFolders.sort()]) {
    const { size, mtimeMs } = statSync(join(ROOT, path));
    hash.update(`${path} ${size} ${mtimeMs}\n`);
  }
  return hash.digest('hex');
}
