import { isBuiltin } from 'node:module';
import { posix } from 'node:path';
import { parseSync } from 'vite';

/** What each folder of `src` may import of ours, besides itself. */
const MAY_IMPORT: Record<string, readonly string[]> = {
  common: [],
  locales: [],
  runtime: [],
  main: ['common', 'runtime', 'locales'],
  kestcore: ['common'],
  renderer: ['common', 'locales'],
};

const RUNS_IN_WINDOWS = ['common', 'renderer'];

/** Libraries that have one place which imports them. */
const HOME_OF_PACKAGE: Record<string, string> = {
  antd: 'src/renderer/base/kit/',
  'node:sqlite': 'src/kestcore/base/database/',
};

/** One sentence for each import that `path` (from the checkout, with slashes) must not have. */
export function findImportFaults(path: string, source: string): string[] {
  return listImports(path, source).flatMap((specifier) => {
    const fault = specifier.startsWith('.') ? judgeOwnImport(path, specifier) : judgePackage(path, specifier);
    return fault ? [`${path} imports ${specifier}: ${fault}`] : [];
  });
}

function listImports(path: string, source: string): string[] {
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
  const target = posix.join(posix.dirname(path), specifier);
  if (isTest(path) && target.startsWith('test/support/')) return undefined;

  const own = processOf(path);
  const allowed = [own, ...(MAY_IMPORT[own] ?? [])].map((folder) => `src/${folder}/`);
  return allowed.some((folder) => target.startsWith(folder))
    ? undefined
    : `only ${allowed.join(', ')} may be used here`;
}

function judgePackage(path: string, specifier: string): string | undefined {
  if (isTest(path)) return undefined;
  if (isBuiltin(specifier) && RUNS_IN_WINDOWS.includes(processOf(path))) return 'windows have no Node.js';

  const home = HOME_OF_PACKAGE[specifier.split('/')[0] ?? ''];
  return home && !path.startsWith(home) ? `go through ${home}` : undefined;
}

function processOf(path: string): string {
  return path.split('/')[1] ?? '';
}

function isTest(path: string): boolean {
  return path.endsWith('.test.ts');
}
