import { useMemo, useState } from 'react';
import useSWR, { mutate } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { isBuiltinCodexAssistant } from '../agents/assistant-identity.ts';

export const ASSISTANTS_KEY = 'assistants.list';

const NO_ASSISTANTS: Assistant[] = [];

/** Switches that the backend has yet to hear of: a list that is read meanwhile must not put them back. */
const switching = new Map<string, boolean>();

async function listAssistants(): Promise<Assistant[]> {
  const listed = await ipcBridge.assistants.list.invoke();
  return listed.map((one) => ({ ...one, enabled: switching.get(one.id) ?? one.enabled }));
}

/** Shows the switch at once, and back again when `store` fails. */
export async function switchAssistant(id: string, enabled: boolean, store: () => Promise<void>): Promise<void> {
  const show = (isOn: boolean) => {
    const change = (all?: Assistant[]) => all?.map((one) => (one.id === id ? { ...one, enabled: isOn } : one));
    void mutate(ASSISTANTS_KEY, change, { revalidate: false });
  };
  switching.set(id, enabled);
  show(enabled);
  try {
    await store();
  } catch (error) {
    // The backend may be out of reach, and then no refresh would put the switch back.
    if (switching.get(id) === enabled) show(!enabled);
    throw error;
  } finally {
    if (switching.get(id) === enabled) switching.delete(id);
  }
}

/** Empty until loaded, and when the list cannot be read. Each view that mounts refreshes it. */
export function useAssistantList({ isEnabled = true } = {}) {
  const { data, error, isLoading, mutate } = useSWR<Assistant[], unknown>(
    isEnabled ? ASSISTANTS_KEY : null,
    listAssistants,
    { onError: (failure) => console.error('Failed to load assistants:', failure) },
  );
  const { commercial } = useAuth();
  const assistants = useMemo(() => (commercial ? data?.filter(isBuiltinCodexAssistant) : data), [commercial, data]);
  return { assistants: assistants ?? NO_ASSISTANTS, isLoading, error, retry: () => void mutate() };
}

const DETAIL_PREFIX = 'guid.assistant.detail.';

export function assistantDetailKey(id: string, locale: string): string {
  return `${DETAIL_PREFIX}${id}.${locale}`;
}

/** Each key is refreshed only where it is shown. */
export async function refreshAssistants(): Promise<void> {
  await mutate((key) => key === ASSISTANTS_KEY || (typeof key === 'string' && key.startsWith(DETAIL_PREFIX)));
}

/**
 * Without a detail until it is loaded, and when it cannot be read. A former visit's is shown meanwhile, but its defaults
 * may have changed since: `isCurrent` once it was asked for on this one.
 */
export function useAssistantDetail(id: string | undefined, locale: string) {
  const [openedAtMs] = useState(() => performance.now());

  async function load() {
    const askedAtMs = performance.now();
    return id ? { askedAtMs, detail: await ipcBridge.assistants.get.invoke({ id, locale }) } : undefined;
  }
  const { data, mutate: change } = useSWR(id ? assistantDetailKey(id, locale) : null, load, { dedupingInterval: 0 });
  return {
    detail: data?.detail,
    isCurrent: data !== undefined && data.askedAtMs >= openedAtMs,
    load: async () => (await change(load(), { revalidate: false }))?.detail,
  };
}
