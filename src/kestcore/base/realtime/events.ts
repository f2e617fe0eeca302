import type { BackendEventName, BackendEvents } from '../../../common/api/backend-events.ts';

/** Sends one named frame to every connected window, and answers how many there are. */
export type Broadcast = <Name extends BackendEventName>(name: Name, data: BackendEvents[Name]) => number;
