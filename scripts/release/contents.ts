import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, posix, relative } from 'node:path';
import { installation } from '../../src/main/base/platform/installation.ts';
import { ROOT } from '../setup/run.ts';

interface LockedPackage {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
  peerDependencies?: Record<string, string>;
  peerDependenciesMeta?: Record<string, { optional?: boolean }>;
}

const NOT_RUN = /\.test\.ts$|\.d\.[cm]?ts$|\.map$|\/tsconfig\.json$/;
/** Node.js runs no TypeScript of a library. Other Markdown than its manuals may be a licence, or data that it reads. */
const LIBRARY_BALLAST = /\.[cm]?tsx?$|\/(readme|changelog|history|docs\/.*)\.mdx?$/i;
const SPECIFIER = /(?:from |import |\(\s*)['"`]((?:@[\w.-]+\/)?[\w.-]+)['"`/]/g;

/**
 * What every edition needs of the checkout: sources by their paths in the installation. All of `src` goes along, and
 * every dependency that it imports or resolves by name, so that a new script, asset or library needs no entry here.
 */
export function listContents(canvasPath: string): [path: string, source: string][] {
  const sources = listFolders('src')
    .filter((folder) => !isPage(folder))
    .flatMap(listFiles);
  const libraries = listPackages(sources).flatMap((folder) =>
    listFiles(folder).filter((path) => !path.includes('/node_modules/', folder.length) && !LIBRARY_BALLAST.test(path)),
  );
  return [
    ...[...sources, ...listFiles('public'), ...libraries].map((path): [string, string] => [path, join(ROOT, path)]),
    ...listPlaced(installation.backendFolder, 'dist/backend'),
    ...listPlaced(installation.pageFolder, 'dist/window'),
    ...listPlaced(installation.canvasFolder, canvasPath),
    ['bin/node', process.execPath],
  ];
}

/** Every file of `folder`, by its path below `place`. */
export function listPlaced(folder: string, place: string): [path: string, source: string][] {
  return listBelow(folder).map((path) => [join(place, path), join(folder, path)]);
}

/** The folders of the dependencies that these files import or resolve, and of all that those need. */
function listPackages(sources: string[]): string[] {
  const locked: Record<string, LockedPackage> = JSON.parse(
    readFileSync(join(ROOT, 'package-lock.json'), 'utf8'),
  ).packages;
  const code = sources.filter((path) => path.endsWith('.ts')).map((path) => readFileSync(join(ROOT, path), 'utf8'));
  const named = new Set(code.flatMap((text) => [...text.matchAll(SPECIFIER)].map(([, name]) => name)));
  const found = new Set<string>();

  function add(name: string, from: string, isOptional = false): void {
    const folder = posix.join(from, 'node_modules', name);
    const entry = locked[folder];
    if (!entry && from) {
      add(name, from.slice(0, Math.max(from.lastIndexOf('/node_modules/'), 0)), isOptional);
      return;
    }
    if (!entry || !existsSync(join(ROOT, folder))) {
      if (isOptional) return;
      throw new Error(`${name} is not installed`);
    }
    if (found.has(folder)) return;
    found.add(folder);
    const peers = Object.keys(entry.peerDependencies ?? {}).filter(
      (peer) => !entry.peerDependenciesMeta?.[peer]?.optional,
    );
    for (const needed of [...Object.keys(entry.dependencies ?? {}), ...peers]) add(needed, folder);
    for (const wanted of Object.keys(entry.optionalDependencies ?? {})) add(wanted, folder, true);
  }

  // Of the package of Node.js only the program itself is shipped.
  for (const name of Object.keys(locked['']?.dependencies ?? {})) if (named.has(name) && name !== 'node') add(name, '');
  return [...found];
}

/** A page reaches the package only as what its build made of it. */
function isPage(folder: string): boolean {
  return existsSync(join(ROOT, folder, 'index.html'));
}

function listFolders(parent: string): string[] {
  const entries = readdirSync(join(ROOT, parent), { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(parent, name));
}

function listFiles(folder: string): string[] {
  return listBelow(join(ROOT, folder))
    .map((path) => join(folder, path))
    .filter((path) => !NOT_RUN.test(path));
}

function listBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));
}
