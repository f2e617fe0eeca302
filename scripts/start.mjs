// Plain JavaScript for whatever Node.js the machine has, and one process from here to the host: each further one costs
// the start 0.1 s.
import './install.mjs';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const program = process.platform === 'win32' ? 'node.exe' : 'node';
// Where it really is, since `node_modules` may be a link.
const ownNode = realpathSync.native(fileURLToPath(new URL(`../node_modules/node/bin/${program}`, import.meta.url)));
if (realpathSync.native(process.execPath) !== ownNode) {
  // Only the first start comes here: from then on npm finds the Node.js that has just been installed.
  const host = spawn(ownNode, [fileURLToPath(import.meta.url), ...process.argv.slice(2)], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
  const [status] = await once(host, 'exit');
  process.exit(status ?? 1);
}

const { enableCompileCache } = await import('node:module');
// Before the first TypeScript, so that a later start needs no compiler at all. Out of reach of the machine's other users.
enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled', import.meta.dirname.replace(':', '')));
const { ensureBrowser } = await import('./setup/browser.ts');
const { mode } = await import('../src/main/base/launch/flags.ts');
if (mode === 'desktop') await ensureBrowser();
const { runApplication } = await import('../src/main/application.ts');
await runApplication(async () => (await import('./setup/builds.ts')).ensureBuilt());
