import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MediaKind } from '../../../common/records/media.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';

/** A paired browser reaches the host's studio, though none of its dialogs. Any other browser has no host behind it. */
export function hasMediaStudio(): boolean {
  return isDesktopApp() || globalThis.__orvelRemoteAccess === true;
}

export function useMediaProfiles() {
  const load = () => ipcBridge.mediaStudio.profiles.invoke().then(unwrapBridgeResult);
  return useSWR(hasMediaStudio() ? 'media.profiles' : null, load);
}

export function mediaSettingsPath(kind: MediaKind): string {
  return `/settings/commerce?tab=${kind}`;
}
