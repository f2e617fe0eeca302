import { authRoutes } from './auth/routes.ts';
import { createUserStore } from './auth/store.ts';
import { noteDamage, openDatabase } from './database/open.ts';
import { startServer } from './http/server.ts';
import type { BackendOptions } from './process/options.ts';
import { createRealtimeHub } from './realtime/hub.ts';
import { createSecrets } from './secrets/service.ts';
import { settingsRoutes } from './settings/routes.ts';
import { createSettingsService } from './settings/service.ts';
import { createSettingsStore } from './settings/store.ts';
import { systemRoutes } from './system/routes.ts';

/** Creates the backend's parts, joins them and listens. */
export async function startBackend(options: BackendOptions) {
  const { folders } = options;
  // What is deferred here is stopped in reverse order, also when the start fails half-way.
  await using starting = new AsyncDisposableStack();

  const database = openDatabase(folders.data, options.shouldRecoverDatabase);
  starting.defer(database.close);
  const realtime = createRealtimeHub();
  starting.defer(realtime.stop);
  const { broadcast } = realtime;

  const secrets = createSecrets(folders.data);
  const settings = createSettingsService(createSettingsStore(database), broadcast);

  const server = await startServer({
    port: options.port,
    hostSecret: options.hostSecret,
    routes: [...systemRoutes(options), ...authRoutes(createUserStore(database)), ...settingsRoutes(settings)],
    acceptSocket: realtime.acceptSocket,
    onUnexpectedError: (error) => noteDamage(folders.data, error),
  });
  starting.defer(server.stop);

  const running = starting.move();
  let stopped: Promise<void> | undefined;
  return { port: server.port, stop: () => (stopped ??= running.disposeAsync()) };
}
