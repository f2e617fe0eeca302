/*
 * Reads and changes system and client settings, and tells listeners when client settings or the
 * language change. Client changes pass through `updateClient`, which copies twin names and lets
 * guards convert values, then through `writeClient`, which stores and broadcasts. Reading runs the
 * other way, with a guard turning the stored value into one that may be shown. Guards live in
 * memory, so their owner must register them on each start, before the setting is used.
 */
import type { Database } from '../../base/database/database.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import { createSettingsStore } from './store.ts';

// Pages write one name of these settings and watchers read the other.
const TWIN_KEYS = [
  ['system.notificationEnabled', 'notificationEnabled'],
  ['system.cronNotificationEnabled', 'cronNotificationEnabled'],
  ['system.keepAwake', 'keepAwake'],
  ['upload.saveToWorkspace', 'saveUploadToWorkspace'],
] as const;

export interface SystemSettings {
  language?: string;
  cross_session_message_enabled: boolean;
}

/** For a client setting that holds secrets: what is stored differs from what windows write and read. */
interface SettingGuard {
  /**
   * `formerlyStored` is undefined while the setting has no value yet.
   */
  toStored(value: unknown, formerlyStored: unknown): unknown;
  toShown(stored: unknown): unknown;
}

export type SettingsService = ReturnType<typeof createSettingsService>;

export function createSettingsService(database: Database, broadcast: Broadcast) {
  const store = createSettingsStore(database);
  const guards = new Map<string, SettingGuard>();
  const show = (key: string, stored: unknown) =>
    stored === undefined ? undefined : (guards.get(key)?.toShown(stored) ?? stored);

  function getSystem(): SystemSettings {
    // The language lives among the client settings, so both ways of reading settings see one
    // value.
    const language = store.read('client', 'language');
    return {
      language: typeof language === 'string' ? language : undefined,
      cross_session_message_enabled: store.read('system', 'cross_session_message_enabled') !== false,
    };
  }

  // The language is taken out and written to the client scope; the rest goes to the system scope.
  function updateSystem({ language, ...changes }: Partial<SystemSettings>): SystemSettings {
    store.write('system', changes);
    if (language !== undefined) {
      writeClient({ language });
      broadcast('system-settings:language-changed', { language });
    }
    return getSystem();
  }

  /** All client settings, or those of `keys` that are set. */
  function getClient(keys?: readonly string[]): Record<string, unknown> {
    if (!keys)
      return Object.fromEntries(
        Object.entries(store.readAll('client')).map(([key, stored]) => [key, show(key, stored)]),
      );
    return Object.fromEntries(keys.map((key) => [key, getClientValue(key)]).filter(([, value]) => value !== undefined));
  }

  function getClientValue(key: string): unknown {
    return show(key, store.read('client', key));
  }

  function updateClient(changes: Record<string, unknown>): void {
    const mirrored = { ...changes };
    for (const twins of TWIN_KEYS) {
      // {keepAwake: true} also sets "system.keepAwake" to true. If a change names both twins, the
      // first of the pair wins. A null is copied too, so both are removed.
      const changed = twins.find((key) => key in changes);
      if (changed) for (const key of twins) mirrored[key] = changes[changed];
    }
    for (const [key, guard] of guards) {
      // A null skips the guard and reaches the store as a removal. The old value is read here,
      // before the write below replaces it.
      if (changes[key] !== undefined && changes[key] !== null)
        mirrored[key] = guard.toStored(changes[key], store.read('client', key));
    }
    writeClient(mirrored);
  }

  /** Tells the names alone, as values may be secrets. */
  function writeClient(changes: Record<string, unknown>): void {
    // Stored before it is announced, so a listener that reads at once gets the new value.
    store.write('client', changes);
    broadcast('system-settings:client-changed', { keys: Object.keys(changes) });
  }

  /** Answers the only way to read the value as it is stored. */
  function guardClientValue(key: string, guard: SettingGuard): () => unknown {
    guards.set(key, guard);
    return () => store.read('client', key);
  }

  return { getSystem, updateSystem, getClient, getClientValue, updateClient, guardClientValue };
}
