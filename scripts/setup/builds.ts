import { hash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installation } from '../../src/main/base/platform/installation.ts';
import { fail, ROOT, runTool } from './run.ts';

const SHARED_SOURCES = ['package-lock.json', 'src/common'];
const BUILDS = [
  {
    name: 'backend',
    folder: installation.backendFolder,
    config: 'vite.backend.config.ts',
    sources: ['src/kestcore'],
  },
  {
    name: 'window',
    folder: installation.pageFolder,
    config: 'vite.config.ts',
    sources: ['public', 'src/locales', 'src/renderer'],
  },
  {
    name: 'canvas',
    folder: installation.canvasFolder,
    config: 'vite.canvas.config.ts',
    sources: ['src/canvas'],
  },
];

/** Builds the backend, the window and the canvas, each unless its last build was made from the same sources. */
export async function ensureBuilt(): Promise<void> {
  // Every start comes by here, so what all builds share is looked at once.
  const shared = SHARED_SOURCES.map(describeSource).join('');
  await Promise.all(
    BUILDS.map(async ({ name, folder, config, sources }) => {
      const stamp = join(folder, '.sources');
      const fingerprint = hash('sha256', shared + [config, ...sources].map(describeSource).join(''));
      if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return;

      // Vite takes what follows one of these for no part of the path.
      const sign = /[#?*]/.exec(ROOT)?.[0];
      if (sign) fail(`Orvel Rure can't be built in ${ROOT}: move it to a folder without "${sign}" in its path.`);

      console.log(`Building the ${name}…`);
      const isBuilt = await runTool('vite', ['build', '--config', config, '--logLevel', 'warn']);
      if (!isBuilt) fail(`The ${name} could not be built.`);
      writeFileSync(stamp, fingerprint);
    }),
  );
}

/** A text that changes when the file does, or anything in the folder. */
function describeSource(source: string): string {
  const isFolder = statSync(join(ROOT, source)).isDirectory();
  const names = isFolder ? readdirSync(join(ROOT, source), { recursive: true, encoding: 'utf8' }).sort() : [''];
  const lines = names.map((name) => {
    const { size, mtimeMs } = statSync(join(ROOT, source, name));
    return `${source}/${name} ${size} ${mtimeMs}\n`;
  });
  return lines.join('');
}
