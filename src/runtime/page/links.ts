import type { PageMessage } from '../window/messages.ts';
import { onUnhandled } from './input.ts';

/** Reports what would leave the page or open another window, before the browser starts on it. */
export function divertLinks(post: (message: PageMessage) => void): void {
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const { origin, pathname } = new URL(url);
    // A window has no back button, so even another file of the site must not take the page's place.
    const isSamePage = sameDocument || (origin === window.origin && pathname === location.pathname);
    if (isSamePage || event.downloadRequest !== null) return;
    event.preventDefault();
    post({ type: 'link', url });
  });

  function divertClick(event: MouseEvent): void {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute('download') || event.button > 1) return;
    const opensWindow =
      link.target === '_blank' || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!opensWindow) return;
    event.preventDefault();
    post({ type: 'link', url: link.href });
  }
  onUnhandled('click', divertClick);
  onUnhandled('auxclick', divertClick);

  window.open = (url) => {
    if (url) post({ type: 'link', url: new URL(url, location.href).href });
    return null;
  };
}
