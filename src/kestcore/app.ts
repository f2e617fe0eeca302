import { agentRoutes } from './agents/routes.ts';
import { createAgentService } from './agents/service.ts';
import { createAgentStore } from './agents/store.ts';
import { assetRoutes } from './assets/routes.ts';
import { authRoutes } from './auth/routes.ts';
import { createUserStore } from './auth/store.ts';
import { noteDamage, openDatabase } from './database/open.ts';
import { startServer } from './http/server.ts';
import { kestrixCommand, testModel } from './kestrix/service.ts';
import type { BackendOptions } from './process/options.ts';
import { providerRoutes } from './providers/routes.ts';
import { createProviderService } from './providers/service.ts';
import { createProviderStore } from './providers/store.ts';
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
  const providers = createProviderService(createProviderStore(database), secrets, testModel);
  const agents = createAgentService(createAgentStore(database), secrets, kestrixCommand(folders.data));

  const server = await startServer({
    port: options.port,
    hostSecret: options.hostSecret,
    routes: [
      ...systemRoutes(options),
      ...authRoutes(createUserStore(database)),
      ...settingsRoutes(settings),
      ...providerRoutes(providers),
      ...agentRoutes(agents),
      ...assetRoutes(),
    ],
    acceptSocket: realtime.acceptSocket,
    onUnexpectedError: (error) => noteDamage(folders.data, error),
  });
  starting.defer(server.stop);

  const running = starting.move();
  let stopped: Promise<void> | undefined;
  return { port: server.port, stop: () => (stopped ??= running.disposeAsync()) };
}
