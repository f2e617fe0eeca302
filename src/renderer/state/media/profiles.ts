import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MediaKind } from '../../../common/records/media.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';

/** A browser has no host behind it, and is left without data. */
export function useMediaProfiles() {
  const load = () => ipcBridge.mediaStudio.profiles.invoke().then(unwrapBridgeResult);
  return useSWR(isDesktopApp() ? 'media.profiles' : null, load);
}

export function mediaSettingsPath(kind: MediaKind): string {
  return `/settings/commerce?tab=${kind}`;
}
