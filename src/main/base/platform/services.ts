import { StandalonePlatformServices } from './standalone-services.ts';
import type { PlatformServices } from './types.ts';
import { isHostWorker } from './worker.ts';

let registered: PlatformServices | undefined;

export function registerPlatformServices(services: PlatformServices): void {
  registered = services;
}

export function getPlatformServices(): PlatformServices {
  if (isHostWorker()) registered ??= StandalonePlatformServices();
  if (registered) return registered;
  throw new Error('[Platform] Services not registered. Call registerPlatformServices() before using platform APIs.');
}
