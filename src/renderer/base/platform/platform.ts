import { getHostApi } from '../../../common/host-interface.ts';

export function isDesktopApp(): boolean {
  return getHostApi() !== undefined;
}

export function isMacPlatform(): boolean {
  return /mac/i.test(navigator.userAgent);
}

/** A desktop window around which the system draws no frame, so that the page must offer its buttons. */
export function isFrameless(): boolean {
  return isDesktopApp() && !getHostApi()?.hasNativeFrame;
}
