import { isBuiltin } from 'node:module';
import { posix } from 'node:path';
import { parseSync } from 'vite';
import { findCircleFaults } from './circles.ts';
import { judgeDirection, judgePlace } from './layout.ts';

/** What each folder of `src` may import of ours, besides itself. */
const MAY_IMPORT: Record<string, readonly string[]> = {
  common: [],
  locales: [],
  runtime: [],
  main: ['common', 'runtime', 'locales'],
  kestcore: ['common'],
  renderer: ['common', 'locales'],
  canvas: ['common'],
};

/** The path in `@import '…'`, `composes: … from '…'` and `url(…)`, when it is one of ours. */
const STYLE_IMPORT = /(?<=(?:@import |from |url\()['"]?)\.\.?\/[^'")]+/g;

const RUNS_IN_WINDOWS = ['common', 'renderer', 'canvas'];

/** Libraries that have one place which imports them. */
const HOME_OF_PACKAGE: Record<string, readonly string[]> = {
  antd: ['src/renderer/base/kit/'],
  'node:sqlite': ['src/kestcore/base/database/', 'src/main/services/former/'],
};

/** One sentence for each fault among these files: their sources by their paths, from the checkout and with slashes. */
export function findImportFaults(sources: Record<string, string>): string[] {
  const files = Object.entries(sources).map(([path, source]) => ({ path, specifiers: listImports(path, source) }));
  const graph = new Map(
    files.map(({ path, specifiers }) => [path, specifiers.filter(isOwn).map((specifier) => resolve(path, specifier))]),
  );
  return [...files.flatMap(({ path, specifiers }) => judgeFile(path, specifiers)), ...findCircleFaults(graph)];
}

function judgeFile(path: string, specifiers: readonly string[]): string[] {
  const misplacement = judgePlace(path);
  if (misplacement) return [`${path} stands in no tier: ${misplacement}`];
  return specifiers.flatMap((specifier) => {
    const fault = isOwn(specifier) ? judgeOwnImport(path, specifier) : judgePackage(path, specifier);
    return fault ? [`${path} imports ${specifier}: ${fault}`] : [];
  });
}

function listImports(path: string, source: string): string[] {
  if (path.endsWith('.css')) return source.match(STYLE_IMPORT) ?? [];

  const { staticImports, staticExports, dynamicImports } = parseSync(path, source).module;
  return [
    ...new Set([
      ...staticImports.map(({ moduleRequest }) => moduleRequest.value),
      ...staticExports.flatMap(({ entries }) => entries.flatMap(({ moduleRequest }) => moduleRequest?.value ?? [])),
      ...dynamicImports.map(({ moduleRequest }) => source.slice(moduleRequest.start + 1, moduleRequest.end - 1)),
    ]),
  ];
}

function judgeOwnImport(path: string, specifier: string): string | undefined {
  const target = resolve(path, specifier);
  if (isTest(path) && target.startsWith('test/support/')) return undefined;

  const own = processOf(path);
  const allowed = [own, ...(MAY_IMPORT[own] ?? [])].map((folder) => `src/${folder}/`);
  return allowed.some((folder) => target.startsWith(folder))
    ? judgeDirection(path, target)
    : `only ${allowed.join(', ')} may be used here`;
}

function judgePackage(path: string, specifier: string): string | undefined {
  if (isTest(path)) return undefined;
  if (isBuiltin(specifier) && RUNS_IN_WINDOWS.includes(processOf(path))) return 'windows have no Node.js';

  const homes = HOME_OF_PACKAGE[specifier.split('/')[0] ?? ''];
  return homes && !homes.some((home) => path.startsWith(home)) ? `go through ${homes.join(' or ')}` : undefined;
}

function isOwn(specifier: string): boolean {
  return specifier.startsWith('.');
}

function resolve(path: string, specifier: string): string {
  return posix.join(posix.dirname(path), specifier);
}

function processOf(path: string): string {
  return path.split('/')[1] ?? '';
}

function isTest(path: string): boolean {
  return path.endsWith('.test.ts');
}
