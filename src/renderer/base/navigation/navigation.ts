import type { NavigateFunction, NavigateOptions, To } from 'react-router';
import { leavePage } from './held-page.ts';

export const HOME_PATH = '/guid';
export const LOGIN_PATH = '/login';
/** In the query of the sign-in page, when the link of a QR code did not let the browser in: "spent" or "failed". */
export const REFUSED_LINK_PARAMETER = 'link-refused';
export const MODEL_SETTINGS_PATH = '/settings/model';
export const AGENT_SETTINGS_PATH = '/settings/agent';

let routerNavigate: NavigateFunction | undefined;
let waitingTarget: To | undefined;

/** For the layout, while it is mounted. */
export function setGlobalNavigate(navigate: NavigateFunction | undefined): void {
  routerNavigate = navigate;
  if (!navigate || waitingTarget === undefined) return;
  void navigate(waitingTarget);
  waitingTarget = undefined;
}

/** Changes the route from code outside the views. */
export function globalNavigate(target: To, options?: NavigateOptions): void {
  if (routerNavigate) leavePage(() => void routerNavigate?.(target, options));
  else console.warn('[navigation] globalNavigate called before Router mounted; ignoring.');
}

/**
 * For what takes a while and then opens a page: the function leads there only from the page that is open now. Whoever has
 * gone on meanwhile, if only to a dialog, may be typing, and the rest of their words would land on the new page.
 */
export function navigateFromHere(): typeof globalNavigate {
  const isStillHere = rememberPage();
  return (target, options) => {
    const isInDialog = document.activeElement?.closest('[role="dialog"]');
    if (isStillHere() && !isInDialog) globalNavigate(target, options);
  };
}

/** The function tells whether the page that is open now still is. */
export function rememberPage(): () => boolean {
  const { hash } = location;
  return () => location.hash === hash;
}

/** Not the route that React has drawn last, which lags behind quick steps. */
export function getOpenPath(): string {
  return location.hash.slice(1).split(/[?#]/, 1)[0] ?? '';
}

/** For a page that leads on by itself: one that is being left may still be drawn, and must not fetch the person back. */
export const isOpen = (pathname: string): boolean => getOpenPath() === pathname;

/** For a link or a tray command that opened the window, and so arrives before there is a router. */
export function navigateWhenReady(target: To): void {
  if (routerNavigate) globalNavigate(target);
  else waitingTarget = target;
}

export function conversationPath(id: string): string {
  return `/conversation/${encodeURIComponent(id)}`;
}

/** The id in the path of a conversation's page; nothing for any other page. */
export function getRouteConversationId(pathname: string): string | undefined {
  return /^\/conversation\/([^/]+)$/.exec(pathname)?.[1];
}

export function teamPath(id: string): string {
  return `/team/${encodeURIComponent(id)}`;
}

export function getRouteTeamId(pathname: string): string | undefined {
  return /^\/team\/([^/]+)$/.exec(pathname)?.[1];
}

export function isSettingsPath(path: string): boolean {
  return path.startsWith('/settings');
}

/** The Model page with its dialog open. */
export const ADD_MODEL_PATH = '/settings/commerce?add';
