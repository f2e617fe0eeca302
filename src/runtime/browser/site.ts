import type { DesktopOptions, PagePermission, Site } from '../types.ts';
import { ignoreIfGone, type Session } from './connection.ts';

/** The protocol's names of all that is never granted, and about which the browser would otherwise ask the person. */
const ALWAYS_DENIED = [
  'camera',
  'display-capture',
  'geolocation',
  'idle-detection',
  'midi',
  'notifications',
  'window-management',
];
const GRANTABLE: readonly PagePermission[] = ['microphone', 'clipboard-read', 'clipboard-write', 'local-fonts'];

/** The browser forgets it whenever its last window closes, and so never writes it to disk. */
export async function setSiteCookie(browser: Session, { cookie, origin }: Site): Promise<void> {
  const sourcePort = Number(new URL(origin).port);
  await browser.send('Storage.setCookies', {
    cookies: [{ ...cookie, url: origin, sourcePort, httpOnly: true, sameSite: 'Strict' }],
  });
}

/** The browser does not keep them over a restart. */
export async function setPermissions(browser: Session, { site, permissions }: DesktopOptions): Promise<void> {
  const setPermission = (name: string, setting: 'granted' | 'denied', origin?: string) =>
    // A browser that does not know a permission refuses the command, and cannot ask for that permission either.
    browser.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(ignoreIfGone);

  await Promise.all([
    ...[...ALWAYS_DENIED, ...GRANTABLE].map((name) => setPermission(name, 'denied')),
    ...permissions.map((name) => setPermission(name, 'granted', site.origin)),
  ]);
}
