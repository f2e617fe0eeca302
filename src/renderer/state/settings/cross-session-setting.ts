import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { createStore, useStore } from '../../base/react/store.ts';

const isEnabled = createStore(true);
let loading: Promise<void> | undefined;

/** Whether agents may send messages to other conversations. On, until the backend says otherwise. */
export function useCrossSessionMessageSetting() {
  useEffect(() => void loadCrossSessionMessageSetting(), []);
  return { enabled: useStore(isEnabled), setEnabled: setCrossSessionMessageEnabled, refresh };
}

/** Shows the new value at once; when it cannot be stored, puts the old one back and fails. */
export async function setCrossSessionMessageEnabled(enabled: boolean): Promise<void> {
  const previous = isEnabled.get();
  isEnabled.set(enabled);
  try {
    await ipcBridge.systemSettings.setCrossSessionMessageEnabled.invoke({ enabled });
  } catch (error) {
    isEnabled.set(previous);
    throw error;
  }
}

function loadCrossSessionMessageSetting(): Promise<void> {
  loading ??= ipcBridge.systemSettings.getCrossSessionMessageEnabled
    .invoke()
    .then((settings) => isEnabled.set(settings.cross_session_message_enabled ?? isEnabled.get()))
    // The backend enforces the setting itself; the window only shows it.
    .catch(() => {});
  return loading;
}

function refresh(): Promise<void> {
  loading = undefined;
  return loadCrossSessionMessageSetting();
}
