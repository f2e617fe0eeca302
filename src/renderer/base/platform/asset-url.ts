import { getBaseUrl } from '../../../common/backend-client/address.ts';
import { isDesktopApp } from './platform.ts';

export const APP_ICON_URL = '/logo.svg';

const BRAND_LOGO = /\/logos\/brand\/kest(ui)?\.(svg|png)([?#].*)?$/i;

/** The address under which this window can load a picture that the backend names. */
export function resolveAssetUrl(address: string): string {
  if (BRAND_LOGO.test(address)) return APP_ICON_URL;
  const isOnBackend = address.startsWith('/') && !address.startsWith('//');
  return isOnBackend && isDesktopApp() ? getBaseUrl() + address : address;
}
