/*
 * Ties the channels to the life of the backend. The store is made at once, the service only on
 * first need, by a route or by an enabled plugin once the backend is listening.
 */
import type { RunningServices } from '../../running/start.ts';
import type { ChannelParts } from './parts.ts';
import { channelRoutes } from './routes.ts';
import type { ChannelService } from './service.ts';
import { createChannelStore } from './store.ts';

/** While all channels are off, nothing but the routes is loaded. */
export function startChannels(parts: ChannelParts & Pick<RunningServices, 'database' | 'listening'>) {
  const store = createChannelStore(parts.database);
  const stopping = new AbortController();
  let service: Promise<ChannelService> | undefined;

  function load(): Promise<ChannelService> {
    // The promise itself is kept, so callers that come while the import is running share one
    // service.
    service ??= import('./service.ts').then(({ createChannelService }) =>
      createChannelService({ ...parts, store, stopping: stopping.signal }),
    );
    return service;
  }

  async function connectEnabled(): Promise<void> {
    // Asking the store first spares the import.
    if (store.hasEnabledPlugin()) (await load()).connectEnabled();
  }

  parts.listening
    .then(connectEnabled)
    .catch((error: unknown) => console.error('[channels] The bots could not be started:', error));

  return { connectEnabled, routes: channelRoutes(load), stop: () => stopping.abort() };
}
