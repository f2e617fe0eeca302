import { setTimeout as delay } from 'node:timers/promises';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { onSystemResume } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getPlatformServices } from '../../base/platform/services.ts';
import type { BackendState } from '../process/state.ts';

const RETRY_MS = 2_000;

/** Joins the backend's scheduler to the machine's sleep, from when the backend is ready. Returns what ends that. */
export function servePowerToSchedules(backend: Pick<BackendState, 'isReady' | 'onChange'>): () => Promise<void> {
  const stopping = new AbortController();
  let hasBegun = false;

  function begin(): void {
    if (hasBegun || !backend.isReady() || stopping.signal.aborted) return;
    hasBegun = true;
    stopping.signal.addEventListener('abort', registerCronResumeBridge());
    void followKeepAwake(stopping.signal);
  }
  stopping.signal.addEventListener('abort', backend.onChange(begin));
  begin();
  return async () => stopping.abort();
}

function registerCronResumeBridge(): () => void {
  return onSystemResume(() => {
    httpRequest('POST', '/api/cron/internal/system-resume', undefined, { headers: { 'x-kestui-internal': '1' } }).catch(
      logFailure('[Orvel Rure] Failed to notify backend about system resume:'),
    );
  });
}

/** Any window may change the setting, also one in a browser, so it is the backend that tells. */
async function followKeepAwake(signal: AbortSignal): Promise<void> {
  const { power } = getPlatformServices();
  let blocker: number | null = null;
  let isOn = false;
  signal.addEventListener('abort', () => power.allowSleep(blocker));

  while (!signal.aborted) {
    try {
      const wanted: boolean = (await httpRequest('GET', `/api/settings/keep-awake?known=${isOn}`)) === true;
      if (wanted === isOn || signal.aborted) continue;
      isOn = wanted;
      power.allowSleep(blocker);
      blocker = isOn ? power.preventSleep() : null;
    } catch {
      // The backend is restarting, which its supervisor reports. What holds stays meanwhile.
      await delay(RETRY_MS, undefined, { ref: false });
    }
  }
}
