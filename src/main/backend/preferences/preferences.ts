import { httpGetClientSetting } from '../../../common/api/system.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { getSystemLanguages } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import type { BackendEar } from '../events/events.ts';
import type { BackendState } from '../process/state.ts';

const LANGUAGE_KEY = 'language';
const NOTIFICATIONS_KEY = 'system.notificationEnabled';
const CLOSE_TO_TRAY_KEY = 'system.closeToTray';
const LEGACY_CLOSE_TO_TRAY_KEY = 'closeToTray';

export type Preferences = ReturnType<typeof createPreferences>;

/** The settings that the host acts on. It keeps copies of them, since it needs them without a backend too. */
export function createPreferences(
  config: JsonStore,
  backend: Pick<BackendState, 'isReady'>,
  ear: Pick<BackendEar, 'on' | 'onJoined' | 'isJoined'>,
) {
  /** What the backend has said, until it says that it has changed. */
  const answers = new Map<string, Promise<unknown>>();
  ear.onJoined(() => answers.clear());
  ear.on('system-settings:client-changed', ({ keys }) => {
    for (const key of keys) answers.delete(key);
    // After a start that fails, the copy is all there is to speak with.
    if (keys.includes(LANGUAGE_KEY)) void follow(LANGUAGE_KEY);
  });

  /** Rejects while the backend cannot be asked. */
  const askBackend = (key: string): Promise<unknown> => httpGetClientSetting(key).invoke();

  /** For a setting that windows change in the backend. */
  async function follow(key: string): Promise<unknown> {
    if (!backend.isReady()) return config.getSync(key);
    const known = ear.isJoined() ? answers.get(key) : undefined;
    const answer = known ?? askBackend(key);
    answers.set(key, answer);
    try {
      const value = await answer;
      if (value !== undefined && value !== config.getSync(key)) await keepCopy(key, value);
    } catch (error) {
      answers.delete(key);
      console.warn(`[Orvel Rure] Failed to read the setting "${key}":`, error);
    }
    return config.getSync(key);
  }

  async function keepCopy(key: string, value: unknown): Promise<void> {
    await config.set(key, value).catch(() => {
      // The store has logged it, and holds the value in memory.
    });
  }

  return {
    async readLanguage(): Promise<string> {
      const saved = await follow(LANGUAGE_KEY);
      return typeof saved === 'string' && saved ? saved : ((await getSystemLanguages())[0] ?? 'en-US');
    },
    readNotificationsEnabled: async () => (await follow(NOTIFICATIONS_KEY)) !== false,

    /** The host's own value decides. */
    async readCloseToTraySetting(): Promise<boolean> {
      const own = config.getSync(CLOSE_TO_TRAY_KEY);
      if (typeof own === 'boolean') return own;
      if (!backend.isReady()) return false;
      const values = await Promise.all([CLOSE_TO_TRAY_KEY, LEGACY_CLOSE_TO_TRAY_KEY].map(askBackend)).catch(
        logFailure('[Orvel Rure] Failed to read close-to-tray:'),
      );
      const inherited = values?.find((value) => typeof value === 'boolean');
      if (inherited !== undefined) await keepCopy(CLOSE_TO_TRAY_KEY, inherited);
      return inherited ?? false;
    },
    async writeCloseToTraySetting(isOn: boolean): Promise<void> {
      await config.set(CLOSE_TO_TRAY_KEY, isOn);
      await httpRequest('PUT', '/api/settings/client', { [CLOSE_TO_TRAY_KEY]: isOn }).catch(
        logFailure('[Orvel Rure] Failed to mirror close-to-tray to the backend:'),
      );
    },
  };
}
