import { globSync, readFileSync } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { findImportFaults } from './lint/imports.ts';
import { findTextFaults } from './lint/texts.ts';
import { findUnusedFaults } from './lint/unused.ts';
import { ROOT, runTool } from './setup/run.ts';

// These two are processes, which work while imports and texts are judged here.
const tools = Promise.all([runTool('biome', ['check', '--error-on-warnings']), findUnusedFaults()]);

const paths = globSync('src/**/*.{ts,tsx,css}', { cwd: ROOT }).map((path) => path.replaceAll(sep, '/'));
const read = (path: string) => readFileSync(join(ROOT, path), 'utf8');
const sources = Object.fromEntries(paths.map((path) => [path, read(path)]));
const tables = Object.fromEntries(
  globSync('src/locales/*.json', { cwd: ROOT }).map((path) => [basename(path, '.json'), JSON.parse(read(path))]),
);
const sourceFaults = [...findImportFaults(sources), ...findTextFaults(sources, tables)];

const [isTidy, unusedFaults] = await tools;
const faults = [...sourceFaults, ...unusedFaults];
for (const fault of faults) console.error(fault);
if (!isTidy || faults.length > 0) process.exitCode = 1;
