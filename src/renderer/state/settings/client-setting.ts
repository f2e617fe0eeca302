import { useCallback, useSyncExternalStore } from 'react';
import { CLIENT_SETTINGS_PATH, configService } from '../../../common/backend-client/config-service.ts';
import { uriQuery } from '../../../common/backend-client/path.ts';
import { httpRequest, QUEUED_CALL_TIMEOUT_MS } from '../../../common/backend-client/request.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isRecord } from '../../../common/values.ts';

type Change = (value: unknown) => unknown;

/** Settings whose changes are on their way: what the backend holds as far as we know, and what is to be done to it. */
const unsaved = new Map<string, { stored: unknown; changes: Change[] }>();
const inTurn = createSerialQueue();

export function useClientSetting(key: string): unknown {
  const subscribe = useCallback((listener: () => void) => configService.subscribe(key, listener), [key]);
  return useSyncExternalStore(subscribe, () => configService.get(key));
}

/** Asks the backend, since another window may have changed it. */
export async function getClientSetting(key: string): Promise<unknown> {
  const path = `${CLIENT_SETTINGS_PATH}?keys=${encodeURIComponent(key)}`;
  const settings = await httpRequest('GET', path, undefined, { timeoutMs: QUEUED_CALL_TIMEOUT_MS });
  return isRecord(settings) ? settings[key] : undefined;
}

/** Takes over what other windows have changed: these settings, or all. What this window is changing itself stays. */
export async function rereadClientSettings(keys?: readonly string[]): Promise<void> {
  await inTurn(async () => {
    const shown = configService.getAll();
    const path = CLIENT_SETTINGS_PATH + uriQuery({ keys: keys?.join() });
    const settings = await httpRequest('GET', path, undefined, { timeoutMs: QUEUED_CALL_TIMEOUT_MS });
    if (!isRecord(settings)) return;
    for (const key of keys ?? new Set([...shown.keys(), ...Object.keys(settings)])) {
      const isChangedHere = unsaved.has(key) || configService.get(key) !== shown.get(key);
      const isNews = JSON.stringify(settings[key]) !== JSON.stringify(shown.get(key));
      if (isNews && !isChangedHere) configService.setLocal(key, settings[key]);
    }
  });
}

/** Shows the value at once, and puts the old one back when the backend does not take it. */
export async function storeClientSetting(key: string, value: unknown): Promise<void> {
  await changeClientSetting(key, () => value);
}

/**
 * For a list or a record, of which a change concerns only a part: it is shown at once, and then made to the value that
 * is stored by now, since another window may have changed the rest. Resolves to what the backend shows afterwards.
 */
export async function changeClientSetting(key: string, change: Change): Promise<unknown> {
  const state = unsaved.get(key) ?? { stored: configService.get(key), changes: [] };
  unsaved.set(key, state);
  state.changes.push(change);
  const show = () =>
    configService.setLocal(
      key,
      state.changes.reduce((value, next) => next(value), state.stored),
    );
  show();
  return inTurn(async () => {
    try {
      const changed = change(await getClientSetting(key));
      await httpRequest('PUT', CLIENT_SETTINGS_PATH, { [key]: changed }, { timeoutMs: QUEUED_CALL_TIMEOUT_MS });
      // A secret comes back as its mask.
      state.stored = await getClientSetting(key).catch(() => changed);
      return state.stored;
    } finally {
      state.changes.shift();
      if (state.changes.length === 0) unsaved.delete(key);
      show();
    }
  });
}
