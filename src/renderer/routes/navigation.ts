/*
 * Builds and tests route paths, and lets code outside React navigate through one function held in
 * a module variable. A call made while none is registered is dropped with a warning, not queued.
 */
import type { NavigateFunction, NavigateOptions, To } from 'react-router';

export const HOME_PATH = '/guid';

let routerNavigate: NavigateFunction | undefined;

/** For the layout, while it is mounted. */
export function setGlobalNavigate(navigate: NavigateFunction | undefined): void {
  routerNavigate = navigate;
}

/** Changes the route from code outside the views. */
export function globalNavigate(target: To, options?: NavigateOptions): void {
  if (routerNavigate) void routerNavigate(target, options);
  else console.warn('[navigation] globalNavigate called before Router mounted; ignoring.');
}

export function conversationPath(id: string): string {
  // Encoding keeps an id within one path segment: "a/b" becomes "a%2Fb".
  return `/conversation/${encodeURIComponent(id)}`;
}

export function isSettingsPath(path: string): boolean {
  return path.startsWith('/settings');
}

export function isWorkspacePath(path: string): boolean {
  return path.startsWith('/conversation/') || path.startsWith('/team/');
}
