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

/**
 * The browser shows the address of a link under the pointer, or reached by keyboard, in a bubble that cannot be switched
 * off. So the link goes without its address until a button or key is pressed, and has it back before anything follows it.
 */
export function hideLinkAddresses(): void {
  let hidden: { link: HTMLAnchorElement; restore(): void } | undefined;

  function show(): void {
    hidden?.restore();
    hidden = undefined;
  }

  function hide(link: HTMLAnchorElement, address: string): void {
    const { color, cursor, textDecorationLine } = getComputedStyle(link);
    const look = { color, cursor, textDecorationLine };
    const keptLook = link.animate([look, look], { fill: 'forwards' });
    const { role, tabIndex } = link;
    // Without them it would be no link to a screen reader, and lose the focus.
    Object.assign(link, { role: role ?? 'link', tabIndex });
    link.removeAttribute('href');
    hidden = {
      link,
      restore() {
        if (!link.hasAttribute('href')) link.setAttribute('href', address);
        link.role = role;
        keptLook.cancel();
      },
    };
  }

  function hideOnly(link: HTMLAnchorElement | undefined): void {
    if (link === hidden?.link) return;
    show();
    const address = link?.getAttribute('href');
    if (link && address) hide(link, address);
  }

  function hideFocused(event: Event): void {
    const [target] = event.composedPath();
    if (!(target instanceof Element)) return;
    // What the focus does within a shadow root is not told outside.
    target.getRootNode().addEventListener('focusin', hideFocused, true);
    if (target instanceof HTMLAnchorElement && target.matches(':focus-visible')) hideOnly(target);
  }

  addEventListener(
    'pointermove',
    (event) =>
      hideOnly(
        event.buttons === 0 ? event.composedPath().find((node) => node instanceof HTMLAnchorElement) : undefined,
      ),
    true,
  );
  document.addEventListener('focusin', hideFocused, true);
  for (const name of ['pointerdown', 'keydown', 'click']) addEventListener(name, show, true);
}
