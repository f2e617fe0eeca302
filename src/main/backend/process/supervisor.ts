import { setTimeout as delay } from 'node:timers/promises';
import { isRecord } from '../../../common/values.ts';
import { cleanupRegisteredAgentProcesses } from './agent-cleanup.ts';
import { BackendProcess, type ProcessEnd } from './backend-process.ts';
import { buildSpawnArgs, buildSpawnEnv, ensureBackendStartupDirectory, spawnBackend } from './launch.ts';
import {
  BackendStartupCancelledError,
  BackendStartupError,
  isPeerAlreadyRunningError,
  messageOf,
  type StartupDetails,
} from './startup-error.ts';
import type { BackendApp, BackendStatus, FirstStart, LaunchFlags, StartRequest } from './types.ts';

const MAX_RESTARTS = 3;

const DEFAULT_TIMING = {
  portReportLimitMs: 60_000,
  healthLimitMs: 30_000,
  stopGraceMs: 5_000,
  /** One further attempt follows each of these pauses. */
  peerRetryPausesMs: [250, 500, 1_000, 1_500],
  /** Doubles with every crash in the window. */
  firstRestartDelayMs: 1_000,
  restartWindowMs: 60_000,
};

export type SupervisorTiming = typeof DEFAULT_TIMING;

/** Everything from one call of `start`, crash restarts included, until `signal` says that it was stopped. */
interface Supervision extends StartRequest {
  signal: AbortSignal;
  /** The first start went well, so whatever ends from now on has crashed. */
  isRestart?: boolean;
}

/** Starts the backend, brings it back after a crash, and stops it together with its agents. */
export class BackendLifecycleManager {
  readonly #app: BackendApp;
  readonly #resolveBinary: () => string;
  readonly #timing: SupervisorTiming;
  #status: BackendStatus = 'stopped';
  /** The running or last started backend. */
  #backend: BackendProcess | undefined;
  /** The folder whose registered agents are ours to end. */
  #ownedDataDir: string | undefined;
  #supervision = new AbortController();
  #stopping: Promise<void> | undefined;
  #crashes = { count: 0, windowStartedAt: 0 };

  constructor(app: BackendApp, resolveBinary: () => string, timing: Partial<SupervisorTiming> = {}) {
    this.#app = app;
    this.#resolveBinary = resolveBinary;
    this.#timing = { ...DEFAULT_TIMING, ...timing };
  }

  /** 0 before one is known. */
  get port(): number {
    return this.#backend?.port ?? 0;
  }

  get status(): BackendStatus {
    return this.#status;
  }

  /** Rejects with `BackendStartupError`, or with `BackendStartupCancelledError` when `stop` comes in between. */
  async start({ preferredPort, flags, ...request }: FirstStart): Promise<number> {
    const predecessorGone = this.#backend?.isAlive ? this.stop() : this.#stopping;
    this.#supervision.abort();
    this.#supervision = new AbortController();
    const { signal } = this.#supervision;
    if (predecessorGone) await predecessorGone;
    return this.#startWithRetries({ ...request, signal }, preferredPort, flags);
  }

  /** Also ends a start that is under way and a restart that is due. Never rejects. */
  stop(): Promise<void> {
    this.#supervision.abort();
    this.#status = 'stopped';
    this.#stopping ??= this.#stopProcesses().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  async #stopProcesses(): Promise<void> {
    const dataDir = this.#ownedDataDir;
    if (!dataDir) return;
    this.#ownedDataDir = undefined;
    await this.#backend?.stop(this.#timing.stopGraceMs);
    await cleanupRegisteredAgentProcesses(dataDir);
  }

  async #startWithRetries(run: Supervision, port: number | undefined, flags?: LaunchFlags): Promise<number> {
    const pausesMs = this.#timing.peerRetryPausesMs;
    for (let attempt = 1; ; attempt += 1) {
      try {
        throwIfStopped(run);
        return await this.#attemptStart(run, port, flags);
      } catch (error) {
        throwIfStopped(run);
        if (this.#status === 'starting') this.#status = 'error';
        if (!isPeerAlreadyRunningError(error)) throw error;
        // The agents that are registered in the folder are the peer's.
        this.#ownedDataDir = undefined;
        const pauseMs = pausesMs[attempt - 1];
        if (pauseMs === undefined) throw error;
        console.warn(
          `[kestcore] a peer already owns the data directory; retrying startup in ${pauseMs}ms (attempt ${attempt}/${pausesMs.length + 1})`,
        );
        await pause(pauseMs, run.signal);
      }
    }
  }

  async #attemptStart(run: Supervision, port: number | undefined, flags?: LaunchFlags): Promise<number> {
    const backend = this.#launch(run, port, flags);
    const { portReportLimitMs, healthLimitMs } = this.#timing;

    const report = await backend.waitForPort(portReportLimitMs);
    if (report.kind === 'timed-out') {
      const error = backend.describeFailure('kestcore did not report its listening port before timeout', {
        stage: 'listen_timeout',
        healthCheckTimeoutMs: portReportLimitMs,
        healthCheckElapsedMs: backend.elapsedMs,
      });
      await backend.kill();
      throw error;
    }

    const outcome = report.kind === 'reported' ? await backend.waitUntilReady(healthLimitMs) : report;
    throwIfStopped(run);
    switch (outcome.kind) {
      case 'not-started':
      case 'exited':
        throw describeEnd(backend, outcome, 'kestcore exited before health check passed');
      case 'timed-out':
        await this.#handleHealthTimeout(run, backend, outcome.record);
        break;
      case 'announced':
        this.#markRunning(run, backend, `ready signal received on port ${backend.port}`, backend.elapsedMs);
        break;
      case 'healthy': {
        const how = `health ready on port ${backend.port} after ${outcome.attempts} attempts`;
        this.#markRunning(run, backend, how, outcome.elapsedMs);
        break;
      }
    }
    return backend.port;
  }

  #launch({ dataDir, logDir, dirs }: Supervision, port: number | undefined, flags?: LaunchFlags): BackendProcess {
    const { version: appVersion, isPackaged } = this.#app;
    const request = { appVersion, isPackaged, dataDir, logDir, rezuDir: dirs?.rezuDir };
    let binaryPath: string;
    try {
      binaryPath = this.#resolveBinary();
    } catch (error) {
      const diagnostics = isRecord(error) && isRecord(error.diagnostics) ? error.diagnostics : {};
      const details = { ...diagnostics, ...request, stage: 'resolve_binary' } as const;
      throw new BackendStartupError('kestcore startup failed while resolving backend binary', details, error);
    }

    this.#status = 'starting';
    const env = buildSpawnEnv(dirs, { ...process.env, ...this.#app.env });
    const args = buildSpawnArgs({ ...request, ...flags, port, parentPid: process.pid, workDir: dirs?.rezuDir }, env);
    console.info(`[kestcore] starting: ${binaryPath} ${args.join(' ')}`);

    const facts = { ...request, binaryPath, port: port ?? 0, serverListeningObserved: false };
    try {
      for (const path of [dataDir, logDir, dirs?.cacheDir, dirs?.rezuDir, dirs?.logDir]) {
        ensureBackendStartupDirectory(path);
      }
    } catch (error) {
      throw new BackendStartupError(
        'kestcore startup directory preparation failed',
        { ...facts, stage: 'spawn' },
        error,
      );
    }
    try {
      const child = spawnBackend(binaryPath, args, { cwd: dirs?.rezuDir || dataDir, env });
      this.#backend = new BackendProcess(child, facts.port, facts);
    } catch (error) {
      throw new BackendStartupError('kestcore process spawn threw before startup', { ...facts, stage: 'spawn' }, error);
    }
    this.#ownedDataDir = dataDir;
    return this.#backend;
  }

  async #handleHealthTimeout(run: Supervision, backend: BackendProcess, record: object): Promise<void> {
    const healthTimeoutKeptAlive = run.options?.allowPendingOnHealthTimeout === true;
    const error = backend.describeFailure('kestcore failed to start within timeout', {
      ...record,
      stage: 'health_timeout',
      healthTimeoutKeptAlive,
    });
    if (!healthTimeoutKeptAlive) {
      await backend.kill();
      throw error;
    }
    console.warn(`[kestcore] health check timed out; keeping process alive on port ${backend.port}`);
    void logFailure('health timeout handler failed', () => run.options?.onHealthTimeout?.(error));
    void logFailure('background health wait failed', () => this.#continueWaitingForHealth(run, backend));
  }

  async #continueWaitingForHealth(run: Supervision, backend: BackendProcess): Promise<void> {
    const outcome = await backend.waitUntilReady(Number.POSITIVE_INFINITY);
    if (run.signal.aborted) return;
    if (outcome.kind === 'exited' || outcome.kind === 'not-started') {
      const error = describeEnd(backend, outcome, 'kestcore exited after startup health timeout');
      const { exitCode, signal } = error.details;
      if (run.isRestart) return this.#handleCrash(run, { exitCode, signal });
      this.#status = 'error';
      await logFailure('pending exit handler failed', () => run.options?.onPendingExit?.(error));
      return;
    }
    const how = outcome.kind === 'announced' ? 'late ready signal' : 'late health ready';
    this.#markRunning(run, backend, `${how} on port ${backend.port}`, backend.elapsedMs);
    await run.options?.onReady?.(backend.port);
  }

  #markRunning(run: Supervision, backend: BackendProcess, how: string, elapsedMs: number): void {
    this.#status = 'running';
    console.info(`[kestcore] ${how}, elapsed_ms=${elapsedMs}, data-dir: ${run.dataDir}`);
    void backend.ended.then((end) => {
      if (run.signal.aborted) return undefined;
      return this.#handleCrash(run, end.kind === 'exited' ? { exitCode: end.exitCode, signal: end.signal } : {});
    });
  }

  async #handleCrash(run: Supervision, end: { exitCode?: unknown; signal?: unknown }): Promise<void> {
    if (Date.now() - this.#crashes.windowStartedAt > this.#timing.restartWindowMs) {
      this.#crashes = { count: 0, windowStartedAt: Date.now() };
    }
    this.#crashes.count += 1;
    const restart = { port: this.port, restartCount: this.#crashes.count, maxRestarts: MAX_RESTARTS };
    const context = { ...end, ...restart };
    if (restart.restartCount > MAX_RESTARTS) {
      this.#status = 'error';
      console.error('[kestcore] child exited unexpectedly; restart limit exceeded', context);
      const error = this.#backend?.describeFailure('kestcore kept crashing', { stage: 'early_exit', ...end });
      if (error) await giveUp(run, error);
      return;
    }

    const delayMs = this.#timing.firstRestartDelayMs * 2 ** (restart.restartCount - 1);
    console.warn('[kestcore] child exited unexpectedly; scheduling restart', { ...context, delayMs });
    await pause(delayMs, run.signal);
    try {
      const port = await this.#startWithRetries({ ...run, isRestart: true }, restart.port);
      if (this.#status === 'running') await logFailure('ready handler failed', () => run.options?.onReady?.(port));
    } catch (error) {
      if (run.signal.aborted) return;
      this.#status = 'error';
      console.error('[kestcore] restart after crash failed', { ...restart, delayMs, error: messageOf(error) });
      // A backend that died before it was ready has crashed again. Whatever else went wrong would do so each time.
      const { stage, exitCode, signal }: Partial<StartupDetails> =
        error instanceof BackendStartupError ? error.details : {};
      if (stage === 'early_exit') await this.#handleCrash(run, { exitCode, signal });
      else if (error instanceof BackendStartupError) await giveUp(run, error);
    }
  }
}

/** @public For a host that only wants a running backend and a way to stop it. */
export async function startBackend({
  app,
  resolveBackend,
  ...request
}: Omit<StartRequest, 'options'> & { app: BackendApp; resolveBackend: () => string }): Promise<{
  port: number;
  stop(): Promise<void>;
}> {
  if (!request.dataDir) throw new Error('startBackend: dataDir is required');
  const supervisor = new BackendLifecycleManager(app, resolveBackend);
  const port = await supervisor.start(request);
  return { port, stop: () => supervisor.stop() };
}

function describeEnd(backend: BackendProcess, end: ProcessEnd, exitMessage: string): BackendStartupError {
  return end.kind === 'exited'
    ? backend.describeFailure(exitMessage, { stage: 'early_exit', exitCode: end.exitCode, signal: end.signal })
    : backend.describeFailure('kestcore process emitted an error before startup', { stage: 'spawn_error' }, end.error);
}

function throwIfStopped({ signal }: Supervision): void {
  if (signal.aborted) throw new BackendStartupCancelledError('kestcore startup cancelled before health check passed');
}

function giveUp({ options }: Supervision, error: BackendStartupError): Promise<void> {
  return logFailure('handler of the last crash failed', () => options?.onGivenUp?.(error));
}

async function pause(ms: number, signal: AbortSignal): Promise<void> {
  await delay(ms, undefined, { signal }).catch(() => {
    // Cut short by a stop, which the next step notices.
  });
}

/** What a callback does wrong never changes the supervisor's state. */
async function logFailure(label: string, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`[kestcore] ${label}:`, error);
  }
}
