// Plain JavaScript for whatever Node.js the machine has, and one process from here to the host: each further one costs
// the start 0.1 s.
const { hasInstalled, ownNode } = require('./install.cjs');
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

// Where they really are, since `node_modules` may be a link. What has just been installed may be another version.
if (!hasInstalled && realpathSync.native(process.execPath) === realpathSync.native(ownNode)) start();
else require('./run.cjs')([__filename, ...process.argv.slice(2)]);

async function start() {
  // Before the first TypeScript, so that a later start needs no compiler at all. Out of reach of the machine's other users.
  enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled', __dirname.replace(':', '')));
  const { ensureBrowser } = await import('./setup/browser.ts');
  const { mode } = await import('../src/main/base/launch/flags.ts');
  if (mode === 'desktop') await ensureBrowser();
  const { runApplication } = await import('../src/main/application.ts');
  await runApplication(async () => (await import('./setup/builds.ts')).ensureBuilt());
}
