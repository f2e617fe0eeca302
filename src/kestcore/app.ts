import { noteDamage } from './base/database/open.ts';
import { startServer } from './base/http/server.ts';
import type { BackendOptions } from './base/process/options.ts';
import { startBase } from './base/start.ts';
import { startData } from './data/start.ts';
import { startDrivers } from './drivers/start.ts';
import { kestrixCommand, testModel } from './running/kestrix/service.ts';
import { startRunning } from './running/start.ts';

/** Starts the tiers from the lowest up, and listens. */
export async function startBackend(options: BackendOptions) {
  await using starting = new AsyncDisposableStack();
  const listening = Promise.withResolvers<void>();
  let wasClosed = false;

  const base = startBase(options, {
    onStop: (stop) => starting.defer(stop),
    listening: listening.promise,
    getPort: (): number => server.port,
    wasClosed: () => wasClosed,
  });
  const data = await startData(base, { command: kestrixCommand(options.folders.data), testModel });
  const running = await startRunning(data.services);
  const drivers = await startDrivers(running.services);

  const routes = [base.realtimeRoute, ...data.routes, ...running.routes, ...drivers.routes];
  const server = await startServer({
    port: options.port,
    hostSecret: options.hostSecret,
    findSession: data.findSession,
    isSessionRequired: options.account !== undefined,
    routes,
    keepChanges: base.database.flush,
    onUnexpectedError: (error) => noteDamage(options.folders.data, error),
  });
  starting.defer(server.stop);
  listening.resolve();

  const started = starting.move();
  let stopped: Promise<void> | undefined;
  function stop(isClosed = false): Promise<void> {
    wasClosed ||= isClosed;
    stopped ??= started.disposeAsync();
    return stopped;
  }
  return { port: server.port, routes, services: running.services, stop };
}
