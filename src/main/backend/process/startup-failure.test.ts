/*
 * Checks how failed starts are explained, from bare detail records up to a real lookup in a
 * half-empty installation folder. The table feeds hand-made details straight to the classifier,
 * while the installation cases let the supervisor produce the error, so that the details it
 * attaches are tested along with their reading. Temporary folders hold the installations and are
 * removed when each test ends.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { assertStartupArchitecture } from './architecture.ts';
import { resolveBinaryPath } from './binary.ts';
import { collectBackendInstallDiagnostics, readAutoUpdateDiagnostics } from './install-diagnostics.ts';
import { BackendStartupCancelledError, BackendStartupError } from './startup-error.ts';
import { classifyBackendStartupFailure } from './startup-failure.ts';
import { BackendLifecycleManager } from './supervisor.ts';

const RUNTIME_DIR = `bundled-kestcore/${process.platform}-${process.arch}`;
const UNREADABLE = 'load agent_metadata: Database query failed: invalid utf-8 in auth_methods';

/**
 * Both boundary fields are needed together, since the classifier looks up code and stage as one
 * key.
 */
function exited(backendBoundaryCode: string, backendBoundaryStage: string, more = {}) {
  return { stage: 'early_exit', backendBoundaryCode, backendBoundaryStage, ...more };
}

// Each row gives the details, the reason without its backend_ prefix, and further fields to
// expect. Neighbouring rows mark a limit: EACCES counts at the spawn stage but not in the output
// of an early exit, a full disk counts in both, and 161 blanks are one more than may lie between
// the version and 'not found'.
for (const [details, reason, fields = {}] of [
  [
    { stage: 'spawn', causeMessage: 'EACCES: mkdir' },
    'startup_directory_unavailable',
    { startupDirectoryIssueKind: 'permission_denied' },
  ],
  [
    { stage: 'spawn', causeMessage: 'mkdir failed with EEXIST' },
    'startup_directory_unavailable',
    { startupDirectoryIssueKind: 'missing_or_unavailable_directory' },
  ],
  [{ stage: 'early_exit', stderrTail: 'EACCES' }, 'startup_failed'],
  [
    { stage: 'early_exit', stderrTail: 'SqliteError: database or disk is full' },
    'startup_directory_unavailable',
    { startupDirectoryIssueKind: 'disk_full' },
  ],
  [
    { stderrTail: 'GLIBC_2.34 not found\nGLIBC_2.9 not found\nGLIBC_2.34 not found\nGLIBC_2.28 not found' },
    'incompatible_runtime',
    { requiredVersions: ['2.9', '2.28', '2.34'] },
  ],
  [{ stderrTail: `GLIBC_2.34${' '.repeat(161)}not found` }, 'startup_failed'],
  [exited('BOOTSTRAP_SERVICE_INIT_FAILED', 'services.init', { stdoutTail: UNREADABLE }), 'local_data_repair_failed'],
  [
    exited('BOOTSTRAP_SERVICE_INIT_FAILED', 'services.init'),
    'startup_failed',
    { backendBoundaryStage: 'services.init' },
  ],
  [
    exited('BOOTSTRAP_SERVER_FAILED', 'router.assistant.bootstrap.concurrency_contended'),
    'transient_concurrent_startup',
  ],
  [exited('BOOTSTRAP_DATA_INIT_FAILED', 'database.newer_than_app'), 'database_newer_than_app'],
  [
    exited('BOOTSTRAP_DATA_INIT_FAILED', 'database.schema_repair', { serverListeningObserved: true }),
    'data_migration_failed',
  ],
  [exited('BOOTSTRAP_DATA_INIT_FAILED', 'database.open', { serverListeningObserved: true }), 'startup_exited'],
] as const) {
  // The title is cut at 140 characters, as one row holds 161 blanks.
  test(`${JSON.stringify(details).slice(0, 140)} is classified as ${reason}`, () => {
    assert.partialDeepStrictEqual(classifyBackendStartupFailure({ details }), {
      reason: `backend_${reason}`,
      ...fields,
    });
  });
}

test('what says nothing is a plain failure', () => {
  // None of these has a details record, and the exact comparison also proves that absent boundary
  // fields are left out of the result instead of being set to undefined.
  for (const error of [undefined, 'text', { details: 3 }, new BackendStartupCancelledError()]) {
    assert.deepEqual(classifyBackendStartupFailure(error), { reason: 'backend_startup_failed' });
  }
});

test('only a packaged Intel build on Apple silicon is refused', () => {
  const readKernelSetting = (name: string) => (name === 'hw.optional.arm64' ? '1\n' : undefined);
  const machine = { isPackaged: true, platform: 'darwin', arch: 'x64', readKernelSetting };
  // Each change alone lets the start go on: an unpackaged app, an arm64 build, or a kernel setting
  // that does not read as 1.
  for (const change of [{ isPackaged: false }, { arch: 'arm64' }, { readKernelSetting: () => '0' }]) {
    assertStartupArchitecture({ ...machine, ...change });
  }
  // The kernel reader knows a single setting and gives undefined for others, yet the flag must
  // come out as false and not be absent.
  assert.throws(
    () => assertStartupArchitecture(machine),
    (error) => classifyBackendStartupFailure(error).isRosettaTranslated === false,
  );
});

// The last row has no app.pack, so the folder is not taken for an installation of this app and the
// failure stays a plain one.
for (const { name, files, expected } of [
  {
    name: 'without the backend folder',
    files: ['app.pack', 'hub/index'],
    expected: {
      incompleteInstallationKind: 'missing_directory_resources',
      missingResources: ['bundled-kestcore/', `${RUNTIME_DIR}/`],
      missingHubDir: false,
      missingPwaDir: true,
    },
  },
  {
    name: 'without the executable',
    files: ['app.pack', `${RUNTIME_DIR}/managed-resources/x`],
    expected: { incompleteInstallationKind: 'missing_backend_binary', missingResources: [`${RUNTIME_DIR}/kestcore`] },
  },
  { name: 'that is not ours', files: ['hub/index'], expected: { reason: 'backend_startup_failed' } },
]) {
  test(`an installation ${name} is diagnosed from the failed lookup`, async () => {
    using folder = createTemporaryFolder();
    writeFiles(folder.path, Object.fromEntries(files.map((file) => [file, ''])));
    const location = { isPackaged: true, appPath: folder.path, resourcesPath: folder.path, env: { PATH: '/usr/bin' } };
    const supervisor = new BackendLifecycleManager({ version: '1', isPackaged: true }, () =>
      resolveBinaryPath(location),
    );
    // The rejection is turned into a value here. Should the start succeed, the port would land in
    // error and the checks below would fail.
    const error = await supervisor.start({ dataDir: folder.path }).catch((reason: unknown) => reason);
    assert.partialDeepStrictEqual(classifyBackendStartupFailure(error), expected);
    // A lookup that fails before anything can be spawned leaves the status at stopped, not at
    // error.
    assert.equal(supervisor.status, 'stopped');

    assert.ok(error instanceof BackendStartupError);
    // Written only after the failure, so the report has to look at the folder when it is asked
    // for.
    writeFiles(folder.path, { [`${RUNTIME_DIR}/manifest.json`]: '{"version":"2","files":["a",1]}' });
    const report = collectBackendInstallDiagnostics(error.details);
    assert.partialDeepStrictEqual(report, { binaryExists: false, manifestExists: true, manifestVersion: '2' });
    // The list holds a number beside a text, and is then left out as a whole.
    assert.ok(!('manifestFiles' in report));

    // An empty file is enough for the lookup, which now succeeds for the same location.
    writeFiles(folder.path, { [`${RUNTIME_DIR}/kestcore`]: '' });
    assert.equal(resolveBinaryPath(location), join(folder.path, RUNTIME_DIR, 'kestcore'));
  });
}

test("the updater's diagnostics are read as far as they make sense", () => {
  using folder = createTemporaryFolder();
  assert.equal(readAutoUpdateDiagnostics(folder.path), undefined);
  const event = { at: 'noon', status: 'downloaded' };
  // The second event has a number for its time and no status. It is dropped, and lastEvent is then
  // the last one kept.
  const file = { currentAppVersion: '1', events: [event, { at: 3 }] };
  writeFiles(folder.path, { 'auto-update-diagnostics.json': JSON.stringify(file) });
  assert.deepEqual(readAutoUpdateDiagnostics(folder.path), { ...file, events: [event], lastEvent: event });
});
