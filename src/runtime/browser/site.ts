import type { DesktopOptions, PagePermission } from '../types.ts';
import { ignoreIfGone, type Session } from './connection.ts';

/** The protocol's names of all that is never granted, and about which the browser would otherwise ask the person. */
const ALWAYS_DENIED = [
  'camera',
  'clipboard-read',
  'display-capture',
  'geolocation',
  'idle-detection',
  'midi',
  'notifications',
  'window-management',
];
const GRANTABLE: readonly PagePermission[] = ['microphone', 'clipboard-write', 'local-fonts'];

/** The browser keeps neither the cookie nor the permissions over a restart. */
export async function prepareSite(browser: Session, { site, permissions }: DesktopOptions): Promise<void> {
  const setPermission = (name: string, setting: 'granted' | 'denied', origin?: string) =>
    // A browser that does not know a permission refuses the command, and cannot ask for that permission either.
    browser.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(ignoreIfGone);

  const sourcePort = Number(new URL(site.origin).port);
  await Promise.all([
    browser.send('Storage.setCookies', {
      cookies: [{ ...site.cookie, url: site.origin, sourcePort, httpOnly: true, sameSite: 'Strict' }],
    }),
    ...[...ALWAYS_DENIED, ...GRANTABLE].map((name) => setPermission(name, 'denied')),
    ...permissions.map((name) => setPermission(name, 'granted', site.origin)),
  ]);
}
