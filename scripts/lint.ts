import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { findImportFaults } from './lint/imports.ts';
import { findUnused, findUnusedFaults, readUnusedList } from './lint/unused.ts';
import { ROOT, runTool } from './setup/run.ts';

// These two are processes, which work while the imports are judged here.
const tools = Promise.all([runTool('biome', ['check', '--error-on-warnings']), findUnused()]);

const paths = globSync('src/**/*.{ts,tsx,css}', { cwd: ROOT }).map((path) => path.replaceAll(sep, '/'));
const importFaults = findImportFaults(
  Object.fromEntries(paths.map((path) => [path, readFileSync(join(ROOT, path), 'utf8')])),
);

const [isTidy, unused] = await tools;
const faults = [...importFaults, ...findUnusedFaults(unused, readUnusedList())];
for (const fault of faults) console.error(fault);
if (!isTidy || faults.length > 0) process.exitCode = 1;
