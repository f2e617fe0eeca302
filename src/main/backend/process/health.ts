/*
 * Polls the backend's `/health` address on the loopback interface and returns the verdict together
 * with a flat record of how the polling went. `waitForHealth` runs the loop, `askOnce` makes one
 * request and turns its failure into facts, and a TCP probe runs only after the limit has passed
 * without a healthy answer. The facts of the last telling failure are merged into the record, so
 * an error report can show why the wait ended badly.
 */
import { connect } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { withoutAbsent } from '../../../common/values.ts';
import { codeOf, messageOf } from './startup-error.ts';

const INTERVAL_MS = 200;
const REQUEST_LIMIT_MS = 2_000;
const TCP_PROBE_LIMIT_MS = 1_000;
const BODY_LENGTH = 500;
/** Longer gaps mean that the host itself was held up, as by a sleeping machine. */
const DELAYED_POLLING_MS = 3 * INTERVAL_MS;

type Facts = Record<string, unknown>;

export interface HealthOutcome {
  isHealthy: boolean;
  record: Facts & { healthCheckAttempts: number; healthCheckElapsedMs: number };
}

/** Asks until the backend answers, the limit (which may be `Infinity`) has passed or the signal ends the wait. */
export async function waitForHealth(port: number, limitMs: number, signal: AbortSignal): Promise<HealthOutcome> {
  const url = `http://127.0.0.1:${port}/health`;
  const startedAt = Date.now();
  const elapsedMs = () => Date.now() - startedAt;
  let attempts = 0;
  let lastAttemptAfterMs: number | undefined;
  let lastGapMs: number | undefined;
  let maxGapMs: number | undefined;
  let lastFailure: Facts | undefined;
  let isHealthy = false;

  while (!isHealthy && elapsedMs() < limitMs && !signal.aborted) {
    const afterMs = elapsedMs();
    if (lastAttemptAfterMs !== undefined) {
      // Measured from start to start, so a gap holds the previous request's time as well as the
      // pause after it.
      lastGapMs = afterMs - lastAttemptAfterMs;
      maxGapMs = Math.max(maxGapMs ?? 0, lastGapMs);
    }
    lastAttemptAfterMs = afterMs;
    attempts += 1;
    // With a limit of 5000 ms and 4200 ms gone, the request gets 800 ms; with `Infinity` it gets
    // the full 2000. The clock is read again after the loop condition, so the remainder can reach
    // zero or less, and `AbortSignal.timeout` throws on a negative number.
    const requestLimitMs = Math.max(1, Math.min(REQUEST_LIMIT_MS, limitMs - afterMs));
    const timeout = AbortSignal.timeout(requestLimitMs);
    const failure = await askOnce(url, AbortSignal.any([signal, timeout]));
    isHealthy = !failure;
    // A request that the end of the wait cut short says less about the backend than the one before it.
    const wasCutShort = timeout.aborted && requestLimitMs < REQUEST_LIMIT_MS;
    // A healthy answer has no failure, which clears what earlier attempts left, so a success is
    // not reported with an old error.
    lastFailure = wasCutShort ? (lastFailure ?? failure) : failure;
    if (!isHealthy && !signal.aborted) await delay(INTERVAL_MS);
  }

  const record = withoutAbsent({
    healthCheckAttempts: attempts,
    healthCheckUrl: url,
    healthCheckIntervalMs: INTERVAL_MS,
    healthCheckLastAttemptAfterMs: lastAttemptAfterMs,
    healthCheckLastAttemptGapMs: lastGapMs,
    healthCheckMaxAttemptGapMs: maxGapMs,
    healthCheckElapsedMs: elapsedMs(),
    ...lastFailure,
  });
  // An infinite limit ends the loop only through health or the signal, so the arithmetic below
  // sees finite limits alone.
  if (isHealthy || signal.aborted) return { isHealthy, record };

  // Counts as if requests took no time. A limit of 10000 ms gives 50 expected attempts; if each
  // request takes 300 ms, a round lasts 500 ms, 20 attempts are made and the deficit is 30.
  const expectedAttempts = Math.ceil(limitMs / INTERVAL_MS);
  const overrunMs = Math.max(0, record.healthCheckElapsedMs - limitMs);
  return {
    isHealthy,
    record: {
      ...record,
      healthCheckTimeoutMs: limitMs,
      healthCheckExpectedAttempts: expectedAttempts,
      healthCheckAttemptDeficit: Math.max(0, expectedAttempts - attempts),
      healthCheckTimeoutOverrunMs: overrunMs,
      healthCheckPollingDelayed: Math.max(maxGapMs ?? 0, overrunMs) > DELAYED_POLLING_MS,
      ...(await probeHealthCheckTcpConnect(port)),
    },
  };
}

/** Tells a port that nobody listens on from a server that does not answer. */
async function probeHealthCheckTcpConnect(port: number): Promise<Facts> {
  const startedAt = Date.now();
  const socket = connect({ port, host: '127.0.0.1', timeout: TCP_PROBE_LIMIT_MS });
  const error = await new Promise<Error | undefined>((resolve) => {
    // The error listener stays on after the promise has settled, because Node throws an `error`
    // event that nobody listens to. A second `resolve` has no effect.
    socket.once('connect', () => resolve(undefined)).on('error', resolve);
    // Node only announces a socket timeout and leaves the socket open, so the error is made here
    // and the socket is destroyed below.
    socket.once('timeout', () => {
      resolve(
        Object.assign(new Error(`tcp connect timed out after ${TCP_PROBE_LIMIT_MS}ms`), { name: 'TimeoutError' }),
      );
    });
  });
  socket.destroy();
  return withoutAbsent({
    healthCheckTcpProbeOk: !error,
    healthCheckTcpProbeError: error?.message,
    healthCheckTcpProbeErrorName: error?.name,
    healthCheckTcpProbeErrorCode: codeOf(error),
    healthCheckTcpProbeElapsedMs: Date.now() - startedAt,
    healthCheckTcpProbeTimeoutMs: TCP_PROBE_LIMIT_MS,
  });
}

/** What went wrong, or nothing for a healthy answer. */
async function askOnce(url: string, signal: AbortSignal): Promise<Facts | undefined> {
  // Declared outside the `try` so that the status is still reported when reading the body of an
  // error answer fails. It stays undefined when `fetch` itself failed.
  let status: number | undefined;
  try {
    const response = await fetch(url, { signal });
    if (response.ok) {
      await response.body?.cancel();
      return undefined;
    }
    status = response.status;
    return { healthCheckLastStatus: status, healthCheckLastBody: (await response.text()).slice(0, BODY_LENGTH) };
  } catch (error) {
    // `fetch` reports network trouble as a general error and puts the telling one, such as a
    // refused connection, in `cause`.
    const { name, cause } = error instanceof Error ? error : { name: undefined, cause: undefined };
    return {
      healthCheckLastStatus: status,
      healthCheckLastError: messageOf(error),
      healthCheckLastErrorName: name,
      healthCheckLastErrorCauseMessage: messageOf(cause),
      healthCheckLastErrorCauseCode: codeOf(cause),
    };
  }
}
