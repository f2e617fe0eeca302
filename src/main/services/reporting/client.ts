/*
 * Builds the client that sends error reports to the collector, from Sentry's core, a private scope
 * and a transport made of fetch. Each event passes the filter in beforeSend, which drops it or
 * strips it of private data before it is sent. Callers get a few functions and not the client
 * itself.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type BaseTransportOptions,
  createStackParser,
  createTransport,
  dedupeIntegration,
  type Event,
  linkedErrorsIntegration,
  makeDsn,
  Scope,
  type ScopeContext,
} from '@sentry/core';
import { nodeStackLineParser, ServerRuntimeClient } from '@sentry/core/server';
import { readStateFile } from '../../base/files/state-file.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import { isWorthSending, withoutPrivateData } from './filter.ts';

const SEND_TIMEOUT_MS = 30_000;

export type ReportingClient = ReturnType<typeof createReportingClient>;

/** Only Sentry's core: its package for Node.js would watch requests and the console, where conversations pass. */
export function createReportingClient(dsn: string) {
  // makeDsn returns nothing for an address it cannot parse, so a bad one fails here and not at the
  // first report.
  if (!makeDsn(dsn)) throw new Error("The collector's address is not valid");
  const client = new ServerRuntimeClient({
    dsn,
    platform: 'node',
    environment: installation.isPackaged ? 'production' : 'development',
    release: `${installation.appId}@${installation.version}`,
    traceLifecycle: 'static',
    normalizeDepth: 6,
    integrations: [dedupeIntegration(), linkedErrorsIntegration()],
    stackParser: createStackParser(nodeStackLineParser()),
    transport: createFetchTransport,
    // Returning null discards the event. The startup flag is read for each event, so a failure
    // that comes later still counts.
    beforeSend: (event) =>
      isWorthSending(event, globalThis.__backendStartupFailed) ? withoutPrivateData(event) : null,
  });
  const scope = new Scope();
  scope.setClient(client);
  scope.setTags({ 'app.arch': process.arch, 'app.version': installation.version, 'os.name': process.platform });
  client.init();

  return {
    // Kept apart from the creation because it may write a file. Events captured before it carry no
    // device id.
    identify(): void {
      const id = readDeviceId();
      scope.setUser({ id }).setTag('device_id', id);
    },
    // Works on a copy, so the context of one error does not cling to the next.
    captureException: (error: unknown, context: Partial<ScopeContext>) =>
      scope.clone().update(context).captureException(error),
    captureEvent: (event: Event) => scope.captureEvent(event),
    flush: (timeoutMs: number) => client.flush(timeoutMs),
  };
}

function createFetchTransport(options: BaseTransportOptions) {
  return createTransport(options, async ({ body }) => {
    const answer = await fetch(options.url, {
      method: 'POST',
      headers: { 'content-type': 'application/x-sentry-envelope', ...options.headers },
      body: Buffer.from(body),
      signal: AbortSignal.timeout(SEND_TIMEOUT_MS),
    });
    // Only the status and headers matter; cancelling the unread body releases the connection.
    await answer.body?.cancel();
    const { status: statusCode, headers } = answer;
    // The two headers by which the collector asks for a pause; Sentry's transport reads them under
    // these names.
    const limits = {
      'x-sentry-rate-limits': headers.get('x-sentry-rate-limits'),
      'retry-after': headers.get('retry-after'),
    };
    return { statusCode, headers: limits };
  });
}

/** Random, so that it tells installations apart and nothing about them. */
function readDeviceId(): string {
  const file = join(getPlatformFolder('userData'), 'analytics.json');
  const { id } = readStateFile(file);
  if (typeof id === 'string' && id) return id;
  // Reached when the file yields no usable id. The file is then written with the new id alone, and
  // later starts find it there.
  const created = randomUUID();
  writeFileSync(file, JSON.stringify({ id: created }));
  return created;
}
