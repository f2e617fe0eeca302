import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { waitForHealth } from './health.ts';
import {
  appendOutputTail,
  isKestcoreReadyLine,
  parseBackendBoundaryError,
  parseKestcoreListeningPort,
} from './output.ts';
import { hasEnded, isWindows, killBackendProcessTree } from './process-tree.ts';
import { BackendStartupError, type StartupDetails } from './startup-error.ts';

/** A grandchild can hold the pipes open long after the backend has gone. */
const OUTPUT_DRAIN_LIMIT_MS = 1_000;

export type ProcessEnd =
  { kind: 'exited'; exitCode: number | undefined; signal: string | undefined } | { kind: 'not-started'; error: Error };

export type PortWait = { kind: 'reported' } | { kind: 'timed-out' } | ProcessEnd;

export type ReadyWait =
  | { kind: 'announced' }
  | { kind: 'healthy'; attempts: number; elapsedMs: number }
  | { kind: 'timed-out'; record: Record<string, unknown> }
  | ProcessEnd;

/** One run of the backend: what it has printed, how far it has come, and how it ended. */
export class BackendProcess {
  /** The port that was asked for (0 for any), then the one reported. */
  port: number;
  /** Resolves once the output is complete too, so that an error made then tells the whole story. */
  readonly ended: Promise<ProcessEnd>;

  readonly #child: ChildProcessWithoutNullStreams;
  readonly #facts: Record<string, unknown>;
  readonly #startedAt = Date.now();
  readonly #tails = { stdout: '', stderr: '' };
  readonly #portReport = Promise.withResolvers<{ kind: 'reported' }>();
  readonly #announcement = Promise.withResolvers<{ kind: 'announced' }>();
  #hasAnnounced = false;
  #listening: { afterMs: number; line: string } | undefined;

  /** `facts` go into the details of every error about this run. */
  constructor(child: ChildProcessWithoutNullStreams, preferredPort: number, facts: Record<string, unknown>) {
    this.#child = child;
    this.port = preferredPort;
    this.#facts = facts;

    const killWithHost = () => void killBackendProcessTree(child, 'SIGKILL');
    child.once('spawn', () => process.once('exit', killWithHost));
    this.ended = new Promise((resolve) => {
      child.on('error', (error) => resolve({ kind: 'not-started', error }));
      child.once('exit', (exitCode, signal) => {
        process.off('exit', killWithHost);
        // After a crash nobody asks what it had running in its group to end.
        killWithHost();
        const finish = () => resolve({ kind: 'exited', exitCode: exitCode ?? undefined, signal: signal ?? undefined });
        const timer = setTimeout(finish, OUTPUT_DRAIN_LIMIT_MS);
        child.once('close', () => {
          clearTimeout(timer);
          finish();
        });
      });
    });

    // A broken pipe only means that the backend is gone.
    if (isWindows) child.stdin.on('error', () => {});
    else child.stdin.destroy();
    this.#follow('stdout', (line) => {
      this.#interpret(line.trim());
      console.info(`[kestcore] ${line}`);
    });
    this.#follow('stderr', (line) => console.error(`[kestcore] ${line}`));
  }

  get elapsedMs(): number {
    return Date.now() - this.#startedAt;
  }

  get isAlive(): boolean {
    return !hasEnded(this.#child);
  }

  waitForPort(limitMs: number): Promise<PortWait> {
    return this.#within(limitMs, this.#portReport.promise);
  }

  async waitUntilReady(limitMs: number): Promise<ReadyWait> {
    if (!this.isAlive) return this.ended;
    if (this.#hasAnnounced) return { kind: 'announced' };
    const polling = new AbortController();
    const health = waitForHealth(this.port, limitMs, polling.signal).then(
      ({ isHealthy, record }): ReadyWait =>
        isHealthy
          ? { kind: 'healthy', attempts: record.healthCheckAttempts, elapsedMs: record.healthCheckElapsedMs }
          : { kind: 'timed-out', record },
    );
    const outcome = await Promise.race([this.ended, this.#announcement.promise, health]);
    polling.abort();
    return outcome;
  }

  async stop(graceMs: number): Promise<void> {
    // `taskkill` ends a program without a window only by force.
    if (isWindows) this.#child.stdin.end('stop\n');
    else await killBackendProcessTree(this.#child, 'SIGTERM');
    await this.#within(graceMs, this.ended);
    // The group is killed after a timely exit, too: others in it may have ignored the request.
    await this.kill();
  }

  async kill(): Promise<void> {
    await killBackendProcessTree(this.#child, 'SIGKILL');
    await this.#within(OUTPUT_DRAIN_LIMIT_MS, this.ended);
  }

  /** An error that carries all that is known about this run at this moment. */
  describeFailure(message: string, details: StartupDetails, cause?: unknown): BackendStartupError {
    const boundary = parseBackendBoundaryError(this.#tails.stderr);
    return new BackendStartupError(
      message,
      {
        ...this.#facts,
        port: this.port,
        backendPid: this.#child.pid,
        backendBoundaryCode: boundary?.code,
        backendBoundaryStage: boundary?.stage,
        stdoutTail: this.#tails.stdout || undefined,
        stderrTail: this.#tails.stderr || undefined,
        serverListeningObserved: this.#listening !== undefined,
        serverListeningObservedAfterMs: this.#listening?.afterMs,
        serverListeningLine: this.#listening?.line,
        ...details,
      },
      cause,
    );
  }

  async #within<Value>(limitMs: number, wanted: Promise<Value>): Promise<Value | ProcessEnd | { kind: 'timed-out' }> {
    const timer = new AbortController();
    try {
      return await Promise.race([wanted, this.ended, delay(limitMs, { kind: 'timed-out' } as const, timer)]);
    } finally {
      timer.abort();
    }
  }

  #follow(name: 'stdout' | 'stderr', onLine: (line: string) => void): void {
    const input = this.#child[name].setEncoding('utf8');
    input.on('data', (text: string) => {
      this.#tails[name] = appendOutputTail(this.#tails[name], text);
    });
    createInterface({ input, crlfDelay: Number.POSITIVE_INFINITY }).on('line', (line) => {
      if (line.trim()) onLine(line);
    });
  }

  #interpret(line: string): void {
    const port = parseKestcoreListeningPort(line);
    if (port) {
      this.port = port;
      this.#listening = { afterMs: this.elapsedMs, line };
      this.#portReport.resolve({ kind: 'reported' });
    } else if (isKestcoreReadyLine(line)) {
      this.#hasAnnounced = true;
      this.#announcement.resolve({ kind: 'announced' });
    } else if (this.port > 0 && line.includes(`Server listening on 127.0.0.1:${this.port}`)) {
      this.#listening ??= { afterMs: this.elapsedMs, line };
    }
  }
}
