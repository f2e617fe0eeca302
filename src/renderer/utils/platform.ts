import { getHostApi } from '../../common/host-interface.ts';

export function isDesktopApp(): boolean {
  return getHostApi() !== undefined;
}

export function isMacPlatform(): boolean {
  return /mac/i.test(navigator.userAgent);
}
