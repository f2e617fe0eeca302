import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { findImportFaults } from './lint/imports.ts';
import { ROOT, runTool } from './setup/run.ts';

const faults = globSync('src/**/*.{ts,tsx}', { cwd: ROOT }).flatMap((path) =>
  findImportFaults(path.replaceAll(sep, '/'), readFileSync(join(ROOT, path), 'utf8')),
);
for (const fault of faults) console.error(fault);

const isTidy = await runTool('biome', ['check', '--error-on-warnings']);
if (!isTidy || faults.length > 0) process.exitCode = 1;
