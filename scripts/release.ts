// `npm run release` builds the Linux package and the manifest of the update feed, into dist/release.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { installation } from '../src/main/base/platform/installation.ts';
import { buildRelease } from './release/build.ts';
import { ensureBuilt } from './setup/builds.ts';
import { fail, ROOT } from './setup/run.ts';

const { values } = parseArgs({ options: { notes: { type: 'string' } } });
if (process.platform !== 'linux') fail('A release is built on Linux, for Linux.');

// The package is filled from the folders that these builds write, so they must be current before
// anything is copied.
await ensureBuilt();
/**
 * Without `--notes` the manifest gets no notes. Some variables of `env` end up in the launcher as
 * defaults.
 */
const { packagePath, manifestPath } = await buildRelease({
  version: installation.version,
  folder: join(ROOT, 'dist/release'),
  notes: values.notes && readFileSync(values.notes, 'utf8'),
  env: process.env,
});
// The manifest names the package with its size and digest, so it must not appear before it.
console.log(`Put both into the feed's folder, the manifest last:\n${packagePath}\n${manifestPath}`);
