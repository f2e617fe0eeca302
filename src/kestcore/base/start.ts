import { chmodSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { followMove } from './database/moved-folder.ts';
import { DATABASE_FILE, openDatabase } from './database/open.ts';
import type { BackendOptions } from './process/options.ts';
import { createRealtimeHub } from './realtime/hub.ts';
import { createSecrets, KEY_FILE } from './secrets/service.ts';

/** The backend's own start and end, as its parts see them. */
export interface Lifetime {
  /** What is given here runs in reverse order, also when the start fails half-way. */
  onStop(stop: () => void | Promise<void>): void;
  /** Resolves when the server listens. No turn may begin sooner, since agents call back for their tools. */
  listening: Promise<void>;
  /** Only once the server listens. */
  getPort(): number;
  /** The end was asked for, and is no fault. */
  wasClosed(): boolean;
}

export type BaseServices = ReturnType<typeof startBase>;

export function startBase(options: BackendOptions, lifetime: Lifetime) {
  const { folders } = options;

  for (const file of [DATABASE_FILE, KEY_FILE]) closeToOthers(join(folders.data, file));
  const database = openDatabase(folders.data, options.shouldRecoverDatabase);
  lifetime.onStop(database.close);
  followMove(database, folders);

  const realtime = createRealtimeHub();
  lifetime.onStop(realtime.stop);

  return {
    ...lifetime,
    addTopic: realtime.addTopic,
    broadcast: realtime.broadcast,
    tellBrowsers: realtime.tellBrowsers,
    database,
    folders,
    options,
    realtimeRoute: realtime.route,
    secrets: createSecrets(folders.data),
  };
}

/** What was carried over on a USB stick has lost its rights, and arrives open to all users of the machine. */
function closeToOthers(path: string): void {
  try {
    chmodSync(path, statSync(path).mode & 0o700);
  } catch {
    // It is yet to be made, or lies on a drive that knows no rights.
  }
}
