import type { Disposer } from '../bridge/endpoints.ts';
import { isRecord } from '../values.ts';
import { readAnswer, readErrorText, sendJson } from './exchange.ts';

export const CLIENT_SETTINGS_PATH = '/api/settings/client';

/** This window's copy of the client settings: read from memory, written through to the backend. */
export const configService = createConfigService();

export function createConfigService() {
  const subscribers = new Map<string, Set<(value: unknown) => void>>();
  const loadListeners = new Set<() => void>();
  let cache = new Map<string, unknown>();
  let loading: Promise<void> | undefined;
  let isLoaded = false;

  /** Loads the settings once; after a failure the next call tries again. Subscribers are not told of the load. */
  function initialize(): Promise<void> {
    if (loading) return loading;
    const attempt: Promise<void> = request('GET').then(
      (settings) => {
        if (loading !== attempt) return;
        cache = new Map(Object.entries(isRecord(settings) ? settings : {}));
        isLoaded = true;
        for (const listener of [...loadListeners]) listener();
      },
      (error) => {
        if (loading === attempt) loading = undefined;
        throw error;
      },
    );
    loading = attempt;
    return attempt;
  }

  /** Changes this window's copy only. */
  function setLocal(key: string, value: unknown): void {
    cache.set(key, value);
    for (const subscriber of [...(subscribers.get(key) ?? [])]) subscriber(value);
  }

  /** The window shows the new values at once, and keeps them also when the backend refuses. */
  async function setBatch(changes: Record<string, unknown>): Promise<void> {
    // A list is written whole; one that was built on an empty cache would erase the stored one.
    if (!isLoaded && Object.values(changes).some(Array.isArray)) {
      throw new Error('A list cannot be stored before the settings are loaded');
    }
    for (const [key, value] of Object.entries(changes)) setLocal(key, value);
    await request('PUT', changes);
  }

  async function remove(key: string): Promise<void> {
    setLocal(key, undefined);
    await request('PUT', { [key]: null });
  }

  function subscribe(key: string, subscriber: (value: unknown) => void): Disposer {
    subscribers.set(key, (subscribers.get(key) ?? new Set()).add(subscriber));
    return () => void subscribers.get(key)?.delete(subscriber);
  }

  /** Hears of the load that succeeds, also when that is a later attempt by someone else, as after a sign-in. */
  function onLoaded(listener: () => void): Disposer {
    loadListeners.add(listener);
    return () => void loadListeners.delete(listener);
  }

  function reset(): void {
    cache.clear();
    subscribers.clear();
    loadListeners.clear();
    loading = undefined;
    isLoaded = false;
  }

  return {
    initialize,
    whenReady: initialize,
    isInitialized: () => isLoaded,
    get: (key: string): unknown => cache.get(key),
    getAll: (): ReadonlyMap<string, unknown> => new Map(cache),
    set: (key: string, value: unknown) => setBatch({ [key]: value }),
    setLocal,
    setBatch,
    remove,
    subscribe,
    onLoaded,
    reset,
  };
}

async function request(method: 'GET' | 'PUT', body?: unknown): Promise<unknown> {
  const response = await sendJson(method, CLIENT_SETTINGS_PATH, body);
  if (response.ok) return readAnswer(response);
  const text = await readErrorText(response);
  throw new Error(`ConfigService ${method} ${CLIENT_SETTINGS_PATH} failed (${response.status}): ${text}`);
}
