import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installation } from '../../src/main/platform/installation.ts';
import { fail, ROOT, runTool } from './run.ts';

const BUILDS = [
  {
    name: 'backend',
    folder: installation.backendFolder,
    config: 'vite.backend.config.ts',
    sources: ['src/common', 'src/kestcore'],
  },
  {
    name: 'window',
    folder: installation.pageFolder,
    config: 'vite.config.ts',
    sources: ['public', 'src/common', 'src/locales', 'src/renderer'],
  },
  {
    name: 'canvas',
    folder: installation.canvasFolder,
    config: 'vite.canvas.config.ts',
    sources: ['src/canvas', 'src/common'],
  },
];

/** Builds the backend, the window and the canvas, each unless its last build was made from the same sources. */
export async function ensureBuilt(): Promise<void> {
  await Promise.all(
    BUILDS.map(async ({ name, folder, config, sources }) => {
      const stamp = join(folder, '.sources');
      const fingerprint = fingerprintSources(sources, ['package-lock.json', config]);
      if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return;

      console.log(`Building the ${name}…`);
      const isBuilt = await runTool('vite', ['build', '--config', config, '--logLevel', 'warn']);
      if (!isBuilt) fail(`The ${name} could not be built.`);
      writeFileSync(stamp, fingerprint);
    }),
  );
}

function fingerprintSources(folders: string[], files: string[]): string {
  const inFolders = folders.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((path) => join(folder, path)),
  );
  const hash = createHash('sha256');
  for (const path of [...files, ...inFolders.sort()]) {
    const { size, mtimeMs } = statSync(join(ROOT, path));
    hash.update(`${path} ${size} ${mtimeMs}\n`);
  }
  return hash.digest('hex');
}
