import { parseUrl } from '../../../common/values.ts';
import { NEW_TAB_TITLE } from '../../state/preview-tabs/browser-tabs.ts';

const SEARCH_URL = 'https://www.bing.com/search?q=';
const WHOLE_ADDRESS = /^((about|data|blob|chrome|devtools|view-source):|[a-z][a-z\d+.-]*:\/\/)/i;
const BARE_HOST = /^(localhost|\[[\da-f:.]+\]|\d{1,3}(\.\d{1,3}){3}|([a-z\d-]+\.)+[a-z]{2,})(:\d+)?([/?#]\S*)?$/i;
/** Here only development servers answer, and those have no certificate. */
const OWN_MACHINE = /^(([a-z\d-]+\.)*localhost|127(\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])(?=[:/?#]|$)/i;

/** The address to load for what was typed into the address bar. */
export function normalizeBrowserInput(input: string): string | undefined {
  const text = input.trim();
  if (!text) return undefined;
  if (WHOLE_ADDRESS.test(text)) return text;
  return BARE_HOST.test(text) ? withHttpScheme(text) : SEARCH_URL + encodeURIComponent(text);
}

export function getBrowserTabTitle(address: string): string {
  return parseUrl(address)?.hostname || NEW_TAB_TITLE;
}

export function isHttpAddress(address: string): boolean {
  return /^https?:\/\//i.test(address);
}

export function withHttpScheme(text: string): string {
  if (isHttpAddress(text)) return text;
  return `${OWN_MACHINE.test(text) ? 'http' : 'https'}://${text}`;
}

/** The window fetches a tab's icon, so a page must not name an address at which the window is signed in. */
export function isSafeFavicon(address: string, ownOrigin: string): boolean {
  return address.startsWith('data:image/') || (isHttpAddress(address) && parseUrl(address)?.origin !== ownOrigin);
}
