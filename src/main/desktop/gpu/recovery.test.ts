import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createGpuRecovery } from './recovery.ts';

const DAY_MS = 86_400_000;

for (const { name, override, crashes, days = 0, isOff, count = crashes } of [
  { name: 'two crashes leave acceleration on', crashes: 2, isOff: false },
  { name: 'three crashes switch it off', crashes: 3, days: 7, isOff: true },
  { name: 'after a quiet week it is tried again', crashes: 3, days: 8, isOff: false, count: 0 },
  { name: 'forced on, crashes are only counted', override: 'force-on', crashes: 4, isOff: false },
  { name: 'forced off, it stays off', override: 'force-off', crashes: 1, days: 8, isOff: true },
] as const) {
  test(name, () => {
    using folder = createTemporaryFolder();
    const file = join(folder.path, 'gpu.json');
    writeFileSync(file, '{"crashCount": ');
    const gpu = createGpuRecovery(file, () => 0);
    if (override) gpu.setGpuUserOverride(override);
    for (let crash = 0; crash < crashes; crash++) gpu.countCrash({ reason: 'crashed', exitCode: 11 });

    const nextLaunch = createGpuRecovery(file, () => days * DAY_MS);
    assert.equal(nextLaunch.applyGpuRecoveryFlags().disablesGpu, isOff);
    assert.equal(nextLaunch.getGpuStatus().crashCount, count);
    const automatic = { userOverride: null, autoDisabled: false, crashCount: 0, lastCrashAt: 0 };
    assert.deepEqual(nextLaunch.setGpuUserOverride(null), automatic);
  });
}
