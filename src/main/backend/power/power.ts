import { setTimeout as delay } from 'node:timers/promises';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { onSystemResume } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getPlatformServices } from '../../base/platform/services.ts';
import type { BackendEar } from '../events/events.ts';

/** Whoever has just turned the switch wants to know what the system says to it. */
const REFUSAL_MS = 2_000;

/** Joins the backend's scheduler to the machine's sleep. Returns what ends that. */
export function servePowerToSchedules(ear: Pick<BackendEar, 'on' | 'onJoined'>): () => Promise<void> {
  let stopTelling: (() => void) | undefined;
  const stopJoining = ear.onJoined(() => {
    stopTelling ??= registerCronResumeBridge();
  });
  const stopFollowing = followKeepAwake(ear);
  return async () => {
    stopJoining();
    stopTelling?.();
    stopFollowing();
  };
}

function registerCronResumeBridge(): () => void {
  return onSystemResume(() => {
    httpRequest('POST', '/api/cron/internal/system-resume', undefined, { headers: { 'x-kestui-internal': '1' } }).catch(
      logFailure('[Orvel Rure] Failed to notify backend about system resume:'),
    );
  });
}

/** Any window may change the setting, also one in a browser. While the backend is away, what holds stays. */
function followKeepAwake(ear: Pick<BackendEar, 'on' | 'onJoined'>): () => void {
  const { power } = getPlatformServices();
  // In turns, so that an older answer never has the last word.
  const enqueue = createSerialQueue();
  let blocker: number | null = null;
  let isWanted = false;
  let isStopped = false;

  async function apply(): Promise<void> {
    const isOn = (await ipcBridge.systemSettings.getKeepAwake.invoke()) === true;
    if (isStopped || isOn === isWanted) return;
    isWanted = isOn;
    power.allowSleep(blocker);
    blocker = isOn ? power.preventSleep() : null;
  }

  ipcBridge.systemSettings.isKeepAwakeRefused.provider(async () => {
    await delay(REFUSAL_MS);
    return isWanted && !power.isHeld(blocker);
  });

  const follow = () => void enqueue(apply).catch(logFailure('[Orvel Rure] Failed to read whether to stay awake:'));
  const stopFollowing = [
    ear.onJoined(follow),
    ear.on('system-settings:client-changed', ({ keys }) => keys.includes('keepAwake') && follow()),
  ];
  return () => {
    isStopped = true;
    for (const stop of stopFollowing) stop();
    power.allowSleep(blocker);
  };
}
