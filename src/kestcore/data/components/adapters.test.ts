import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { createClaudeAdapter } from './adapters.ts';

test("Claude's adapter is fetched with the settings that a company gives to the npm of all its people", async () => {
  using folder = createTemporaryFolder();
  using registry = await startServer((_, response) => response.writeHead(404).end());
  const address = `http://127.0.0.1:${registry.port}/`;
  writeFiles(folder.path, { 'etc/npmrc': `registry=${address}` });
  for (const name of Object.keys(process.env)) if (/^npm_config_/i.test(name)) delete process.env[name];
  Object.assign(process.env, { HOME: folder.path, PREFIX: folder.path });
  await assert.rejects(createClaudeAdapter(join(folder.path, 'adapter'), () => {})(), (error) =>
    JSON.stringify(error).includes(`404 Not Found - GET ${address}`),
  );
});
