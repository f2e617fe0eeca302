/*
 * Drives the supervisor against real child processes: the actual backend where the data folder and
 * its database matter, and short Node scripts where timing, crashes and signals do. Each script
 * runs behind a common prelude that notes its pid and arguments in the data folder, and the tests
 * read those notes to count the runs and to kill a chosen one. Limits are shortened where a test
 * has to reach them, and set to ten minutes where reaching them would mean failure. Most groups
 * run their tests at the same time, so each test works in a folder of its own.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, mock, type TestContext, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { createBackendClient } from '../../../../test/support/backend-client.ts';
import { isRunning } from '../../../../test/support/processes.ts';
import { registerAgents, startIdleProcess } from '../../../../test/support/registered-agents.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { resolveBinaryPath } from './binary.ts';
import { BackendStartupError } from './startup-error.ts';
import { classifyBackendStartupFailure } from './startup-failure.ts';
import { BackendLifecycleManager, type SupervisorTiming } from './supervisor.ts';

const APP = { version: '1.2.3', isPackaged: false, env: { KESTCORE_HOST_SECRET: 'secret' } };
/**
 * Four folders up is the root of the repository. The empty env keeps the variables of the test run
 * out of the lookup.
 */
const findRealBackend = () =>
  resolveBinaryPath({ isPackaged: false, appPath: join(import.meta.dirname, '../../../..'), env: {} });

// What a stand-in backend can use. It works in the data folder, where it notes each of its runs.
const PRELUDE = `#!/usr/bin/env node
const fs = require('node:fs');
fs.appendFileSync('runs', JSON.stringify({ pid: process.pid, args: process.argv.slice(2) }) + '\\n');
const report = (port) => console.log('KESTCORE_LISTENING ' + JSON.stringify({ port }));
const serve = (isHealthy, onListening = report) => {
  const server = require('node:http').createServer((_, response) =>
    response.writeHead(isHealthy() ? 200 : 503).end('x'.repeat(600)));
  server.listen(0, '127.0.0.1', () => onListening(server.address().port));
};
setInterval(() => {}, 1000);
`;
/**
 * Nothing listens on 4321, as the ready line alone is enough. The fixed number lets a test see
 * whether a restart asks for the same port.
 */
const READY = "report(4321); console.log('KESTCORE_READY');";
/**
 * Answers 503 until a file named healthy appears in the data folder, and never prints the ready
 * line.
 */
const SLOW = "serve(() => fs.existsSync('healthy'));";
const PEER = "console.error('BOOTSTRAP_PEER_ALREADY_RUNNING stage=lock: taken'); process.exit(1);";

for (const level of ['info', 'error'] as const) mock.method(console, level, () => {});
/**
 * Kept in a variable because the test of a pending restart reads the recorded calls.
 */
const warn = mock.method(console, 'warn', () => {});

/** Without a script, the real backend. */
function setUp(t: TestContext, script?: string, timing?: Partial<SupervisorTiming>) {
  const folder = createTemporaryFolder();
  const binary = join(folder.path, 'backend.cjs');
  // Written without a script too: one test then uses it merely as a file that stands where a
  // folder is expected.
  writeFileSync(binary, PRELUDE + script);
  const supervisor = new BackendLifecycleManager(APP, script ? () => binary : findRealBackend, timing);
  // The backend works inside the folder, so it has to be gone before the folder is removed.
  t.after(() => supervisor.stop().then(folder.remove));

  function runs(): { pid: number; args: string[] }[] {
    const path = join(folder.path, 'runs');
    // The piece after the last line break is empty or a line still being written, and neither can
    // be parsed.
    const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
    return lines.map((line) => JSON.parse(line));
  }
  // Runs are counted from 1, and a run that has not begun yet is waited for.
  const pidOfRun = (number: number) => waitFor(`run ${number}`, () => runs()[number - 1]?.pid);
  return { supervisor, dataDir: folder.path, binary, runs, pidOfRun };
}

async function failureOf(start: Promise<number>) {
  // Both handlers belong to one then, so the assertion raised by an unexpected success is not
  // caught by the second and taken for the failure.
  const error = await start.then(assert.fail.bind(null, 'It started'), (reason: unknown) => reason);
  assert.ok(error instanceof BackendStartupError, String(error));
  return { details: error.details, reason: classifyBackendStartupFailure(error).reason };
}

describe('with the real backend', { concurrency: true }, () => {
  test('a second supervisor is turned away from the data folder and leaves the agents there alone', async (t) => {
    const { supervisor, dataDir } = setUp(t);
    const port = await supervisor.start({ dataDir });
    assert.equal(supervisor.status, 'running');
    await createBackendClient(port, 'secret').call('GET', '/api/settings');
    const agentPid = await startIdleProcess(t);
    // The idle process plays an agent of this data folder: the rival's start and stop must spare
    // it, while the owner's stop has to end it.
    registerAgents(dataDir, [{ pid: agentPid }]);

    // One pause allows two attempts, which keeps the wait for the peer short.
    const rival = new BackendLifecycleManager(APP, findRealBackend, { peerRetryPausesMs: [1] });
    assert.equal((await failureOf(rival.start({ dataDir }))).reason, 'backend_transient_concurrent_startup');
    await rival.stop();
    assert.ok(isRunning(agentPid));

    await supervisor.stop();
    assert.ok(!isRunning(agentPid));
    await assert.rejects(fetch(`http://127.0.0.1:${port}/health`));
  });

  test('a damaged database is named as the reason, and the recovery starts without delay', async (t) => {
    // With ten minutes of grace, a recovery that had to wait out the old process would visibly
    // hang.
    const { supervisor, dataDir } = setUp(t, undefined, { stopGraceMs: 600_000 });
    writeFileSync(join(dataDir, 'kestcore.db'), 'not a database '.repeat(500));
    assert.equal((await failureOf(supervisor.start({ dataDir }))).reason, 'backend_recoverable_database_corruption');
    // The failed start is stopped first, in the same order that the recovery in state.ts follows.
    await supervisor.stop();
    await supervisor.start({ dataDir, flags: { recoverCorruptedDatabase: true } });
    assert.equal(supervisor.status, 'running');
  });
});

describe('starting', { concurrency: true }, () => {
  for (const { name, script } of [
    { name: 'the ready line may come before the port', script: "console.log('  KESTCORE_READY '); report(4321);" },
    {
      name: 'a port line in two pieces counts, and a healthy answer stands for the ready line',
      script: `serve(() => true, (port) => {
        process.stdout.write('KESTCORE_LISTENING {"po');
        setTimeout(() => console.log('rt":' + port + '}'), 50);
      });`,
    },
  ]) {
    test(name, async (t) => {
      const { supervisor, dataDir } = setUp(t, script);
      // One script reports 4321 and the other a port chosen by the system, so only its being
      // positive can be checked for both.
      assert.ok((await supervisor.start({ dataDir })) > 0);
      assert.equal(supervisor.status, 'running');
    });
  }

  test('a backend that reports no usable port is killed at the limit', async (t) => {
    // A text, zero, one above the highest port 65535, and a fraction are all refused. The ready
    // line does arrive, but without a port it does not complete the start.
    const script = "for (const port of ['8080', 0, 65536, 80.5]) report(port); console.log('KESTCORE_READY');";
    const { supervisor, dataDir } = setUp(t, script, { portReportLimitMs: 1_000 });
    const { details, reason } = await failureOf(supervisor.start({ dataDir }));
    assert.equal(reason, 'backend_startup_port_report_timeout');
    assert.equal(supervisor.status, 'error');
    assert.ok(!isRunning(Number(details.backendPid)));
  });

  test('an early exit carries the last boundary line, also when a grandchild holds the pipes', async (t) => {
    // The sleeping grandchild inherits the output pipes and holds them open long after the exit,
    // so the failure must not wait for them to close.
    const { supervisor, dataDir } = setUp(
      t,
      `require('node:child_process').spawn('sleep', ['100'], { stdio: 'inherit' });
      console.error('y'.repeat(5000) + '\\nCLI_FIRST stage=one: a\\nBOOTSTRAP_LAST: b\\nsee MCP_NOT stage=two');
      process.exit(3);`,
    );
    const { details, reason } = await failureOf(supervisor.start({ dataDir }));
    assert.equal(reason, 'backend_startup_failed');
    // BOOTSTRAP_LAST is the last line that begins with a code. MCP_NOT stands in the middle of its
    // line and does not count.
    assert.partialDeepStrictEqual(details, { stage: 'early_exit', exitCode: 3, backendBoundaryCode: 'BOOTSTRAP_LAST' });
    // Over 5,000 characters were written, of which the last 4,000 are kept.
    assert.equal(String(details.stderrTail).length, 4_000);
    // The last boundary line names no stage, and the stage of CLI_FIRST must not be borrowed for
    // it. Nothing went to standard output, so that tail is absent.
    assert.ok(!('backendBoundaryStage' in details || 'stdoutTail' in details));
  });

  test('a missing executable and a file in place of a folder are told apart', async (t) => {
    const { dataDir, binary } = setUp(t);
    const supervisor = new BackendLifecycleManager(APP, () => join(dataDir, 'missing'));
    assert.equal((await failureOf(supervisor.start({ dataDir }))).details.stage, 'spawn_error');
    // Here logDir is an existing file, so the folder cannot be made and the start fails before the
    // executable is tried.
    assert.equal(
      (await failureOf(supervisor.start({ dataDir, logDir: binary }))).reason,
      'backend_startup_directory_unavailable',
    );
    assert.equal(supervisor.status, 'error');
  });

  test('a peer is waited for five times', async (t) => {
    // Four pauses lie between five attempts.
    const { supervisor, dataDir, runs } = setUp(t, PEER, { peerRetryPausesMs: [1, 1, 1, 1] });
    await failureOf(supervisor.start({ dataDir }));
    assert.equal(runs().length, 5);
  });

  test('an unhealthy backend is killed, and the error tells what it answered', async (t) => {
    const { supervisor, dataDir } = setUp(t, SLOW, { healthLimitMs: 6_000 });
    const { details, reason } = await failureOf(supervisor.start({ dataDir }));
    assert.equal(reason, 'backend_startup_failed');
    // The caller did not allow a pending start, so the process is not kept, and the reason stays a
    // plain failure although the port accepted connections.
    assert.partialDeepStrictEqual(details, { healthTimeoutKeptAlive: false, healthCheckTcpProbeOk: true });
    // The body has 600 characters, of which 500 are kept.
    assert.partialDeepStrictEqual(details, { healthCheckLastStatus: 503, healthCheckLastBody: 'x'.repeat(500) });
    assert.ok(!isRunning(Number(details.backendPid)));
  });

  test('a request that is never answered does not hold the wait', async (t) => {
    // The server accepts connections but sends nothing, so only a time limit on the request itself
    // can end it.
    const script = "require('node:net').createServer().listen(0, function () { report(this.address().port); });";
    const { supervisor, dataDir } = setUp(t, script, { healthLimitMs: 200 });
    assert.equal((await failureOf(supervisor.start({ dataDir }))).details.healthCheckLastErrorName, 'TimeoutError');
  });

  for (const { fate, status, last } of [
    { fate: 'becomes ready', status: 'running', last: 'ready' },
    { fate: 'dies', status: 'error', last: 'backend_startup_exited' },
  ]) {
    test(`a slow backend is kept, and it is told when it ${fate}`, async (t) => {
      const { supervisor, dataDir, pidOfRun } = setUp(t, SLOW, { healthLimitMs: 100 });
      const told: string[] = [];
      const tell = (error: unknown) => told.push(classifyBackendStartupFailure(error).reason);
      const onReady = () => told.push('ready');
      // The limit and the later exit share one listener, so the order of the entries in told shows
      // which came first.
      const options = { allowPendingOnHealthTimeout: true, onHealthTimeout: tell, onPendingExit: tell, onReady };
      // The start resolves although the backend is not healthy yet, which is why the status is
      // still starting afterwards.
      await supervisor.start({ dataDir, options });
      assert.equal(supervisor.status, 'starting');

      if (fate === 'dies') process.kill(await pidOfRun(1), 'SIGKILL');
      else writeFileSync(join(dataDir, 'healthy'), '');
      await waitFor('the news', () => told.length === 2);
      assert.deepEqual(told, ['backend_startup_pending_slow', last]);
      assert.equal(supervisor.status, status);
    });
  }
});

describe('crashes', { concurrency: true }, () => {
  // Three restarts are allowed within one window, so the fourth crash ends in error. With a window
  // of 1 ms each crash falls into a new one, and all four are followed by a restart.
  for (const { name, restartWindowMs, restarts } of [
    { name: 'the fourth crash in a window is the last', restartWindowMs: 600_000, restarts: 3 },
    { name: 'crashes in different windows do not add up', restartWindowMs: 1, restarts: 4 },
  ]) {
    test(name, async (t) => {
      const { supervisor, dataDir, runs, pidOfRun } = setUp(t, READY, { firstRestartDelayMs: 5, restartWindowMs });
      let readyCount = 0;
      // Called for restarts only, not for the first start, so after crash 2 a count of 2 means
      // that the backend is back.
      const options = { onReady: () => (readyCount += 1) };
      await supervisor.start({ dataDir, options, flags: { recoverCorruptedDatabase: true } });
      for (const crash of [1, 2, 3, 4]) {
        process.kill(await pidOfRun(crash), 'SIGKILL');
        await waitFor('the outcome', () => readyCount === crash || supervisor.status === 'error');
      }
      assert.equal(readyCount, restarts);
      // On the same port, and without throwing the database away again.
      assert.deepEqual(
        runs().map(({ args }) => [args[1], args.includes('--recover-corrupted-database')]),
        [['0', true], ...Array(restarts).fill(['4321', false])],
      );
    });
  }
});

// The second run either exits at once or stays unhealthy beyond the limit of 100 ms and exits
// after a second. Both must lead to a third run.
for (const { when, secondRun } of [
  { when: 'before it is back', secondRun: 'process.exit(1);' },
  { when: 'when its restart has taken too long', secondRun: `${SLOW} setTimeout(() => process.exit(1), 1_000);` },
]) {
  test(`a backend that dies again ${when} is started once more`, async (t) => {
    // The prelude has already noted the current run, so during the second one the file has two
    // lines, which split into three pieces.
    const isSecondRun = "fs.readFileSync('runs', 'utf8').split('\\n').length === 3";
    const script = `if (${isSecondRun}) { ${secondRun} } else { ${READY} }`;
    const timing = { firstRestartDelayMs: 5, healthLimitMs: 100 };
    const { supervisor, dataDir, runs, pidOfRun } = setUp(t, script, timing);
    await supervisor.start({ dataDir, options: { allowPendingOnHealthTimeout: true } });
    process.kill(await pidOfRun(1), 'SIGKILL');
    await waitFor('the third run', () => runs().length === 3 && supervisor.status === 'running');
  });
}

describe('stopping', { concurrency: true }, () => {
  test('a backend that ignores the request is killed with its children', async (t) => {
    // The shell's echo tells that its trap is set, and only then does the backend report ready, so
    // the stop cannot arrive before both ignore the signal. The sleep that replaces the shell goes
    // on ignoring it.
    const script = `process.on('SIGTERM', () => {});
      const child = require('node:child_process').spawn('sh', ['-c', 'trap "" TERM; echo; exec sleep 100']);
      fs.writeFileSync('child', String(child.pid));
      child.stdout.once('data', () => { ${READY} });`;
    const { supervisor, dataDir, pidOfRun } = setUp(t, script, { stopGraceMs: 100 });
    await supervisor.start({ dataDir });
    // Two stops at the same time must both resolve.
    await Promise.all([supervisor.stop(), supervisor.stop()]);
    assert.ok(!isRunning(await pidOfRun(1)));
    await waitFor('its child to end', () => !isRunning(Number(readFileSync(join(dataDir, 'child')))));
  });

  // A lone semicolon is a script that reports nothing, yet it is not empty, so setUp does not turn
  // to the real backend. The peer case stays in its pause of ten minutes, where the status is
  // error.
  for (const { when, script, status } of [
    { when: 'while the backend starts', script: ';', status: 'starting' },
    { when: 'between two attempts', script: PEER, status: 'error' },
  ]) {
    test(`a stop ${when} cancels the start`, async (t) => {
      const { supervisor, dataDir, runs } = setUp(t, script, { peerRetryPausesMs: [600_000] });
      // The rejection is awaited only later but handled from here on, so it cannot surface as
      // unhandled during the stop.
      const cancelled = assert.rejects(supervisor.start({ dataDir }), { name: 'BackendStartupCancelledError' });
      await waitFor('the first attempt', () => runs().length === 1 && supervisor.status === status);
      await supervisor.stop();
      await cancelled;
      assert.deepEqual([supervisor.status, runs().length], ['stopped', 1]);
    });
  }

  test('a stop prevents a restart that is due', async (t) => {
    const firstRestartDelayMs = 1_000;
    const { supervisor, dataDir, runs, pidOfRun } = setUp(t, READY, { firstRestartDelayMs });
    await supervisor.start({ dataDir });
    process.kill(await pidOfRun(1), 'SIGKILL');
    // All tests in this process share the mock, so the warning is recognised by its delay of 1,000
    // ms, where the crash tests begin with 5.
    await waitFor('the restart to be due', () =>
      warn.mock.calls.some((call) => call.arguments[1]?.delayMs === firstRestartDelayMs),
    );
    await supervisor.stop();
    // Waits until after the restart would have happened, as a count taken at once would prove
    // nothing.
    await delay(firstRestartDelayMs + 100);
    assert.deepEqual([supervisor.status, runs().length], ['stopped', 1]);
  });

  test('a host that exits without stopping takes the backend with it', async (t) => {
    const { dataDir, binary, pidOfRun } = setUp(t, READY);
    // The module is passed as a resolved address because an inline script has no folder of its own
    // to resolve a relative path from. The binary and the data folder follow as arguments 1 and 2.
    const script = `const { startBackend } = await import(${JSON.stringify(import.meta.resolve('./supervisor.ts'))});
      await startBackend({ app: { version: '1' }, resolveBackend: () => process.argv[1], dataDir: process.argv[2] });
      process.exit(0);`;
    // The host ends by itself without calling stop, and only then is the backend expected to go.
    await once(spawn(process.execPath, ['--input-type=module', '-e', script, binary, dataDir]), 'exit');
    const pid = await pidOfRun(1);
    await waitFor('the backend to end', () => !isRunning(pid));
  });
});
