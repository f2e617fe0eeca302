/*
 * Checks that a child process with `surviveUncaughtErrors` ends normally after its error output
 * has lost its reader.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

test('a host whose output is no longer read does not log about that for ever', async () => {
  const script = `
    import { surviveUncaughtErrors } from '${import.meta.resolve('./failures.ts')}';
    surviveUncaughtErrors();
    let writes = 3;
    (function write() {
      console.error('A line');
      if (--writes > 0) setTimeout(write);
    })();
  `;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { timeout: 20_000 });
  child.stderr.destroy();
  // Exit code and signal: a child caught in endless logging would be killed by the timeout, and
  // the code would be null.
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});
