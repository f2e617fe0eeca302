// Plain JavaScript for whatever Node.js the machine has, and one process from here to the host: each further one costs
// the start 0.1 s, and signals need no forwarding.
import './install.mjs';
import { spawnSync } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const ownNode = fileURLToPath(new URL('../node_modules/node/bin/node', import.meta.url));
if (realpathSync(process.execPath).replace(/\.exe$/, '') !== ownNode) {
  // Only the first start comes here: from then on npm finds the Node.js that has just been installed.
  const { status } = spawnSync(ownNode, [fileURLToPath(import.meta.url), ...process.argv.slice(2)], {
    stdio: 'inherit',
  });
  process.exit(status ?? 1);
}

const { enableCompileCache } = await import('node:module');
// Before the first TypeScript, so that a later start needs no compiler at all.
enableCompileCache();
const { ensureBrowser } = await import('./setup/browser.ts');
const { mode } = await import('../src/main/launch/flags.ts');
if (mode === 'desktop') await ensureBrowser();
const { runApplication } = await import('../src/main/application.ts');
await runApplication(async () => (await import('./setup/builds.ts')).ensureBuilt());
