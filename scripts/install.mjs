// Runs before `npm start` and `npm test`, on whatever Node.js the machine has: hence plain JavaScript.
// It brings the packages, and with them the Node.js that runs everything else.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const root = new URL('..', import.meta.url);
const stamp = new URL('node_modules/.installed-lock', root);

const hashLockFile = () =>
  createHash('sha256')
    .update(readFileSync(new URL('package-lock.json', root)))
    .digest('hex');

if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== hashLockFile()) {
  // `npm ci` begins by deleting node_modules, which may hold the Node.js that runs this file.
  const verb = existsSync(new URL('node_modules', root)) ? 'install' : 'ci';
  const { status } = spawnSync(`npm ${verb} --include=dev --no-audit --no-fund --loglevel=error`, {
    cwd: fileURLToPath(root),
    stdio: 'inherit',
    shell: true,
  });
  if (status !== 0) {
    console.error('The packages could not be installed: check that the npm registry can be reached, and try again.');
    process.exit(1);
  }
  writeFileSync(stamp, hashLockFile());
}
