// Plain JavaScript for whatever Node.js the machine has, and one process from here to the host: each further one costs
// the start 0.1 s.
require('./install.cjs');
const { spawn } = require('node:child_process');
const { realpathSync } = require('node:fs');
const { enableCompileCache } = require('node:module');
const { homedir } = require('node:os');
const { join } = require('node:path');

// Agents, MCP servers and terminals have the person's environment, in which npm knows nothing of our settings.
if (process.env.npm_lifecycle_event) {
  const isOfNpm = (name) => name.startsWith('npm_') || ['COLOR', 'INIT_CWD', 'NODE'].includes(name);
  for (const name of Object.keys(process.env).filter(isOfNpm)) delete process.env[name];
  // So npm calls the editor of a person who has named none. A `git commit` without a terminal would wait in it for ever.
  if (process.env.EDITOR === 'vi') delete process.env.EDITOR;
}

const program = process.platform === 'win32' ? 'node.exe' : 'node';
// Where it really is, since `node_modules` may be a link.
const ownNode = realpathSync.native(join(__dirname, '../node_modules/node/bin', program));
if (realpathSync.native(process.execPath) === ownNode) {
  start();
} else {
  // Only the first start comes here: from then on npm finds the Node.js that has just been installed.
  const host = spawn(ownNode, [__filename, ...process.argv.slice(2)], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
  host.once('exit', (status) => process.exit(status === null ? 1 : status));
}

async function start() {
  // Before the first TypeScript, so that a later start needs no compiler at all. Out of reach of the machine's other users.
  enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled', __dirname.replace(':', '')));
  const { ensureBrowser } = await import('./setup/browser.ts');
  const { mode } = await import('../src/main/base/launch/flags.ts');
  if (mode === 'desktop') await ensureBrowser();
  const { runApplication } = await import('../src/main/application.ts');
  await runApplication(async () => (await import('./setup/builds.ts')).ensureBuilt());
}
