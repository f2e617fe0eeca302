/*
 * Pins the exact order and spelling of the backend's arguments, and the environment it is started
 * with. Both builders are handed an environment, so the variables of the test run do not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildSpawnArgs, buildSpawnEnv } from './launch.ts';

test('the command line follows the kind of build and the edition', () => {
  const facts = { port: undefined, dataDir: 'D', parentPid: 7, appVersion: '1.0', isPackaged: false };
  assert.equal(
    buildSpawnArgs(facts, { KESTUI_DUMP_PROMPTS: '1' }).join(' '),
    '--port 0 --data-dir D --parent-pid 7 --log-level debug --app-version 1.0 --dump-prompts --local',
  );
  // `KESTUI_DUMP_PROMPTS` is still set, but a packaged build leaves the flag out.
  assert.equal(
    buildSpawnArgs(
      { ...facts, port: 9, isPackaged: true, logDir: 'L', workDir: 'W', recoverCorruptedDatabase: true },
      { KESTUI_DUMP_PROMPTS: '1', ORVEL_COMMERCIAL_ENABLED: '1' },
    ).join(' '),
    '--port 9 --data-dir D --parent-pid 7 --log-level info --app-version 1.0 --managed-resources-mode bundled ' +
      '--log-dir L --work-dir W --identity-mode orvel --recover-corrupted-database',
  );
});

test("the backend gets the host's environment and its folders", () => {
  // The comparison is exact, so it also proves that `PREBUILDS_ONLY` is removed while `PATH` is
  // passed on.
  const env = buildSpawnEnv({ cacheDir: 'C', rezuDir: 'W', logDir: 'L' }, { PATH: 'P', PREBUILDS_ONLY: '1' });
  assert.deepEqual(env, {
    UV_THREADPOOL_SIZE: '64',
    PATH: 'P',
    KESTUI_CACHE_DIR: 'C',
    KESTUI_REZU_DIR: 'W',
    KESTUI_LOG_DIR: 'L',
  });
});
