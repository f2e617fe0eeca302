import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { notice } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { readStored, writeStored } from '../../base/platform/local-storage.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';

const GPU_NOTICE_ACK_KEY = 'kestui.gpuAutoDisableNoticeAckAt';
const NOTICE_SECONDS = 10;

/** Tells once of each time that hardware acceleration was switched off after graphics crashes. */
export function GpuAutoDisableNotice() {
  useEffect(() => {
    if (!isDesktopApp()) return;
    const mounted = new AbortController();
    announceFallback(mounted.signal).catch(() => {
      // The notice is a courtesy; the settings page shows the same state.
    });
    return () => mounted.abort();
  }, []);
  return null;
}

async function announceFallback(signal: AbortSignal): Promise<void> {
  const { success, data } = await ipcBridge.application.getGpuStatus.invoke();
  if (signal.aborted || !success || !data?.autoDisabled || !data.lastCrashAt) return;
  if (data.lastCrashAt === Number(readStored(GPU_NOTICE_ACK_KEY))) return;
  notice.warning({
    title: i18n.t('settings.hardwareAccelerationAutoDisabledTitle'),
    description: i18n.t('settings.hardwareAccelerationAutoDisabledNotice'),
    duration: NOTICE_SECONDS,
  });
  writeStored(GPU_NOTICE_ACK_KEY, String(data.lastCrashAt));
}
