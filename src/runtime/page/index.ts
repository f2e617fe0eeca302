/**
 * What runs inside a window's pages. Each function exported here travels as its source text, so it may use the others
 * by name, and nothing else from outside its own body.
 */
import type { StartScriptHost } from '../types.ts';
import type { LinkNames, PageMessage, PageSite } from '../window/messages.ts';
import { createCloseGuard } from './close-guard.ts';
import { connectHost } from './connect-host.ts';
import {
  blockBrowserActions,
  blockBrowserActionsInFrame,
  blockDrops,
  isBrowserShortcut,
  onUnhandled,
} from './input.ts';
import { divertLinks, hideLinkAddresses } from './links.ts';

export {
  blockBrowserActions,
  blockBrowserActionsInFrame,
  blockDrops,
  connectHost,
  createCloseGuard,
  divertLinks,
  hideLinkAddresses,
  isBrowserShortcut,
  onUnhandled,
};

export function startPage(names: LinkNames, site: PageSite, startScript: (host: StartScriptHost) => void): void {
  // The browser hands the binding to every frame, also to foreign ones.
  const binding = Reflect.get(globalThis, names.binding);
  Reflect.deleteProperty(globalThis, names.binding);
  if (window !== window.top || window.origin !== site.origin || location.pathname === site.blankPath) return;

  const post = (message: PageMessage) => binding(JSON.stringify(message));
  const host = connectHost(names.receiver, post, createCloseGuard());
  blockBrowserActions(post);
  hideLinkAddresses();
  divertLinks(post);
  const reportPlace = () => post({ type: 'placed' });
  addEventListener('resize', reportPlace);
  document.addEventListener('visibilitychange', reportPlace);
  // Whoever drags a window has the pointer on its frame, and comes back from there.
  document.addEventListener('pointerover', ({ relatedTarget }) => relatedTarget ?? reportPlace());
  const reportFocus = () => post({ type: 'focus', isFocused: document.hasFocus() });
  for (const name of ['focus', 'blur', 'load']) addEventListener(name, reportFocus);
  // While it loads, a focused page may deny having the focus for a moment, and no event corrects that.
  addEventListener('load', () => requestAnimationFrame(() => setTimeout(reportFocus)));
  startScript(host);
}
