import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';

function runApplication(folder: string, body: string) {
  const script = join(folder, 'application.mjs');
  writeFileSync(
    script,
    `import * as fs from 'node:fs';
    import { acquireInstanceLock } from '${import.meta.resolve('./instance-lock.ts')}';
    import { createLifecycle } from '${import.meta.resolve('./lifecycle.ts')}';
    const app = createLifecycle();
    setTimeout(() => {}, 20_000);
    for (const name of ['before-quit', 'will-quit', 'quit']) app.on(name, () => console.log(name));
    app.holdQuitFor(async () => console.log(await new Promise((resolve) => setImmediate(resolve, 'held'))));
    ${body}`,
  );
  return spawnSync(process.execPath, [script, '--flag'], { cwd: folder, encoding: 'utf8' });
}

const cancelOnce = (name: string) =>
  `const off = app.on('${name}', (event) => { event.preventDefault(); off(); setTimeout(() => app.quit(4)); }); app.quit(3);`;

for (const [name, body, events, status] of [
  ['a signal is a normal quit', `process.kill(process.pid, 'SIGTERM')`, 'before-quit held will-quit quit', 0],
  ['a second quit changes nothing', 'app.quit(3); app.quit(4)', 'before-quit held will-quit quit', 3],
  ['before-quit can cancel', cancelOnce('before-quit'), 'before-quit before-quit held will-quit quit', 4],
  ['will-quit can cancel', cancelOnce('will-quit'), 'before-quit held will-quit before-quit held will-quit quit', 4],
  ['exit sends no events', 'app.exit(1)', '', 1],
] as const) {
  test(name, () => {
    using folder = createTemporaryFolder();
    const result = runApplication(folder.path, body);
    assert.deepEqual([result.stdout.trim().replaceAll('\n', ' '), result.status], [events, status]);
  });
}

test('a relaunched application starts late enough to get the lock, with the same arguments and variables', async () => {
  using folder = createTemporaryFolder();
  runApplication(
    folder.path,
    `const lock = await acquireInstanceLock('.');
    if (fs.existsSync('first')) {
      fs.writeFileSync('second', [Boolean(lock), process.argv[2], process.env.ADDED].join());
      app.exit(0);
    }
    fs.writeFileSync('first', '');
    process.env.ADDED = 'by the first run';
    app.relaunch();
    setTimeout(() => app.quit(), 700);`,
  );
  const file = join(folder.path, 'second');
  const report = await waitFor('the successor', () => existsSync(file) && (readFileSync(file, 'utf8') || undefined));
  assert.equal(report, 'true,--flag,');
});
