/*
 * Exercises error reporting from the single functions up to events that reach a collector. The
 * first four tests hand made-up input straight to the filter, the scrubber, the startup
 * description and the describer of thrown values. The last one runs the whole path: it writes log
 * files, points the environment at a collector, starts the client and reads what arrived. Folders
 * and the collector are held with using, so they are disposed of when their test ends.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Event } from '@sentry/core';
import { startCollector } from '../../../../test/support/collector.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { createLogFile } from '../../base/log/log-file.ts';
import { describeUncaughtError } from '../../base/log/uncaught-error.ts';
import { isWorthSending, withoutPrivateData } from './filter.ts';
import { runStartupLogReport } from './log-report.ts';
import { captureUncaughtError, flushReports, initSentry } from './sentry.ts';
import { describeStartupFailure, getInstallPathKind } from './startup-report.ts';

test('noise of the GPU is always dropped, and what follows from a missing backend only while it is missing', () => {
  // The object refers to itself, so a filter that walked it without a guard, or passed it to
  // JSON.stringify, would fail here. The telling text also sits inside an array, not at the top.
  const circle: Record<string, unknown> = { cause: ['connect ECONNREFUSED'] };
  circle.self = circle;
  const message = 'Failed to fetch';
  // The two booleans say whether the event is sent while the backend runs and while its start has
  // failed. A bare failed fetch gives true, false; the same message tagged as user feedback passes
  // both times.
  const cases: [event: Event, whileRunning: boolean, whileFailed: boolean][] = [
    [{ message }, true, false],
    [{ extra: circle }, true, false],
    [{ message, tags: { type: 'user-feedback' } }, true, true],
    [{ message, tags: { 'kestui.failure': 'backend_startup' } }, true, true],
    [{ message: 'Something else' }, true, true],
    [{ tags: { 'event.process': 'gpu' } }, false, false],
    [{ exception: { values: [{ stacktrace: { frames: [{ function: 'GpuProcessHost::Crash' }] } }] } }, false, false],
  ];
  for (const [index, [event, ...expected]] of cases.entries()) {
    assert.deepEqual([isWorthSending(event, false), isWorthSending(event, true)], expected, `case ${index}`);
  }
});

test('a report holds no key, user name or quoted text', () => {
  // The property name in the first message stays, while the parser's excerpt collapses into one
  // [text] although it holds quotes of its own. In the last, the apostrophe of "can't" must not
  // open a quotation, and what follows the line break goes.
  for (const [value, expected] of [
    ["Cannot read properties of null (reading 'title')", "Cannot read properties of null (reading 'title')"],
    [
      `Unexpected token 'D', "Dear "Ann", my"... is not valid JSON`,
      "Unexpected token 'D', [text]... is not valid JSON",
    ],
    ['POST failed (400): {"content":"Dear Ann"}', 'POST failed (400): [data]'],
    ["It can't use sk-0123456789abcdef in /home/ann/x\nDear Ann", "It can't use [REDACTED_KEY] in /home/[user]/x"],
  ]) {
    // The expected result lacks __serialized__ and the breadcrumbs altogether, while tail stays
    // with its token masked.
    const extra = { __serialized__: { text: 'Dear Ann' }, tail: 'Bearer abc.def' };
    assert.deepEqual(
      withoutPrivateData({ exception: { values: [{ value }] }, extra, breadcrumbs: [{ message: 'Dear' }] }),
      {
        exception: { values: [{ value: expected }] },
        extra: { tail: 'Bearer [REDACTED]' },
      },
    );
  }
});

test('a failed start is tagged with its reason, its buckets and the update before it', () => {
  using folder = createTemporaryFolder();
  const at = '2030-01-01T00:00:00.000Z';
  // The file has a list of events but no lastEvent, so the reader has to derive that from the list
  // for the tag to say downloaded.
  const update = { currentAppVersion: '1.0.0', events: [{ at, status: 'downloaded' }], lastQuitAndInstallAt: at };
  writeFileSync(join(folder.path, 'auto-update-diagnostics.json'), JSON.stringify(update));
  // The values sit at the edges of buckets: 26 is the first of 26-75, 1_000 ms still counts as
  // 1s_or_less, and 1_001 ms falls into the next one.
  const details = {
    stage: 'health_timeout',
    resourcesPath: '/opt/orvel-rure/1.0.0/resources',
    healthCheckPollingDelayed: false,
    healthCheckAttempts: 26,
    healthCheckAttemptDeficit: 0,
    healthCheckTimeoutOverrunMs: 1_000,
    healthCheckMaxAttemptGapMs: 1_001,
  };
  const describe = (offsetMs: number) => describeStartupFailure({ details }, folder.path, Date.parse(at) + offsetMs);
  const tags = Object.entries(describe(90_900).tags).map(([name, value]) => `${name.split('.').at(-1)}=${value}`);
  assert.deepEqual(tags, [
    'failure=backend_startup',
    'reason=backend_startup_failed',
    'stage=health_timeout',
    'install_path_kind=linux_opt',
    'last_update_status=downloaded',
    'health_polling_delayed=false',
    'health_attempts_bucket=26-75',
    'health_attempt_deficit_bucket=1',
    'health_timeout_overrun_bucket=1s_or_less',
    'health_max_attempt_gap_bucket=1s_to_10s',
    'seconds_since_quit_and_install=90',
  ]);
  // A clock that stands before the recorded moment gives a negative difference, and then the tag
  // is left out.
  assert.equal(describe(-1).tags['kestui.backend_startup.seconds_since_quit_and_install'], undefined);
  const paths = ['C:/Users/A/AppData/Local/Programs/KestUI/resources', '/home/a/resources', ''];
  assert.deepEqual(paths.map(getInstallPathKind), ['user_local_programs', 'custom', undefined]);
});

test('whatever is thrown can be described', () => {
  // Reading any property of this proxy throws, so the description has to survive a failure of its
  // own.
  const hostile = new Proxy({}, { get: () => assert.fail('Touched') });
  const messages = [null, undefined, 'text', 7n, Object.create(null), hostile].map(
    (value) => describeUncaughtError(value, 'here').message,
  );
  assert.deepEqual(messages, [
    'null',
    'undefined',
    'text',
    '7',
    '[object Object]',
    '[failed to describe thrown value]',
  ]);
});

test('the log is reported in numbers, once a day, and only to a collector', async () => {
  using folder = createTemporaryFolder();
  using collector = await startCollector();
  // This clock runs 25 hours behind, so the entry lies outside the day that is counted. With it
  // the errors would be 3, not 2.
  createLogFile(folder.path, () => new Date(Date.now() - 25 * 3_600_000))('error', ['Too old']);
  for (const level of ['info', 'warn', 'error', 'error'] as const) createLogFile(folder.path)(level, ['Dear Ann']);
  // No collector is set up yet. This run must not use up the day's report, or the runs after
  // initSentry would send nothing.
  await runStartupLogReport(folder.path, folder.path);

  // initSentry reads the address when it is called, so the variables have to be set before.
  Object.assign(process.env, collector.env);
  initSentry();
  await runStartupLogReport(folder.path, folder.path);
  await runStartupLogReport(folder.path, folder.path);
  captureUncaughtError({ text: 'Dear Ann' }, 'unhandledRejection');
  // The capture returns nothing to wait for. Both calls chain on the same loading promise, so the
  // flush comes after the capture.
  await flushReports();
  await waitFor('both reports', () => collector.events.length >= 2);
  assert.deepEqual(
    collector.events.map(({ extra }) => extra),
    [{ warnings: 1, errors: 2 }, {}],
  );
  assert.doesNotMatch(JSON.stringify(collector.events), /Dear/);
});
