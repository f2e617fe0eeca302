import { wsEmitter, wsMappedEmitter } from '../backend-client/realtime.ts';
import type { BackendEventName, BackendEvents } from './backend-events.ts';

export function backendEvent<Name extends BackendEventName>(name: Name) {
  return wsEmitter<BackendEvents[Name]>(name);
}

/** For an event whose listeners get another form than the one that travels. */
export function mappedBackendEvent<Name extends BackendEventName, Payload>(
  name: Name,
  map: (raw: BackendEvents[Name]) => Payload,
) {
  return wsMappedEmitter(name, map);
}
