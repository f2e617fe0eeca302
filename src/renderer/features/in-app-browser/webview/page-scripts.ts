/*
 * Builds scripts as text to be run inside a browsed page, and reads back what they answer. The
 * scripts answer through the console: a request is logged as a marker, followed by JSON where it
 * carries data, and parsePageMessage turns such a line into a typed message or into undefined. A
 * navigation takes one step more, since the page first posts it to its own window, where a message
 * listener logs it. The markers are spliced into the scripts from the constants that the parser
 * looks for, so both ends change together.
 */
import { isRecord, parseJson } from '../../../../common/values.ts';
import { isHttpAddress } from '../address.ts';

/** What runs in a page once its document is ready, and the console lines with which it answers. */

const NAVIGATE = '__WEBVIEW_HOST_NAVIGATE__';
const ZOOM = '__KESTUI_WEBVIEW_ZOOM__';
/**
 * Neither zoom marker contains the other, because ZOOM ends in two underscores where this one goes
 * on with RESET. A plain includes() can therefore tell them apart in either order; a new marker
 * must keep that property.
 */
const ZOOM_RESET = '__KESTUI_WEBVIEW_ZOOM_RESET__';

/** Takes over only what would open another window. All else stays in the view anyway, and is the page's business. */
export const NAVIGATION_CAPTURE_SCRIPT = `(() => {
  if (window.__webviewHostInjected) return;
  window.__webviewHostInjected = true;
  const isWeb = (url) => /^https?:/i.test(url);
  const ask = (url) => postMessage({ type: '${NAVIGATE}', url }, '*');
  const opensWindow = (own) => {
    const target = own || document.querySelector('base[target]')?.target || '_self';
    const isFrame = [...document.querySelectorAll('iframe, frame')].some(({ name }) => name === target);
    return !/^_(self|parent|top)$/i.test(target) && target !== window.name && !isFrame;
  };

  const takeLink = (event) => {
    const link = event.composedPath().find((node) => node.matches?.('a[href], area[href]'));
    if (event.defaultPrevented || event.button > 1 || !link || !isWeb(link.href) || link.hasAttribute('download')) return;
    if (!(opensWindow(link.target) || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey)) return;
    event.preventDefault();
    ask(link.href);
  };
  addEventListener('click', takeLink);
  addEventListener('auxclick', takeLink);

  addEventListener('submit', ({ target: form, submitter }) => {
    if (opensWindow(form.getAttribute('target'))) form.setAttribute('target', '_self');
    if (submitter?.formTarget && opensWindow(submitter.formTarget)) submitter.formTarget = '_self';
  }, true);

  // Stands for a window that is opened blank, within the click, and gets its address when the page has learnt it.
  const awaitAddress = () => {
    const go = (url) => {
      const address = URL.parse(url, document.baseURI)?.href;
      if (isWeb(address) && !view.closed) ask(address);
    };
    const place = { assign: go, replace: go, get href() { return 'about:blank'; }, set href(url) { go(url); } };
    const view = {
      closed: false, close() { this.closed = true; }, focus() {}, blur() {}, postMessage() {},
      opener: window, document: document.implementation.createHTMLDocument(),
      get location() { return place; }, set location(url) { go(url); },
    };
    return view;
  };

  const openWindow = window.open;
  window.open = (url, target, ...rest) => {
    const address = url ? URL.parse(url, document.baseURI)?.href : 'about:blank';
    if (opensWindow(target || '_blank')) {
      if (address === 'about:blank') return awaitAddress();
      if (isWeb(address)) return ask(address), null;
    }
    return openWindow.call(window, url, target, ...rest);
  };

  addEventListener('message', ({ data }) => {
    if (data?.type === '${NAVIGATE}') console.log('${NAVIGATE} ' + JSON.stringify(data));
  });
})()`;

/**
 * A page that declares its own viewport keeps it. The same test makes a second run harmless, as it
 * finds the tag that the first one added.
 */
export const VIEWPORT_SCRIPT = `(() => {
  if (document.querySelector('meta[name="viewport"]')) return;
  const content = 'width=device-width, initial-scale=1.0, maximum-scale=1.0, user-scalable=no';
  document.head.append(Object.assign(document.createElement('meta'), { name: 'viewport', content }));
})()`;

/**
 * The flag on window keeps a second run from adding listeners again, which would log one turn of
 * the wheel twice. The listeners must not be passive, or preventDefault would be ignored and the
 * browser could zoom as well.
 */
export const ZOOM_CAPTURE_SCRIPT = `(() => {
  if (window.__kestuiZoomInjected) return;
  window.__kestuiZoomInjected = true;
  const take = (event, line) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    console.log(line);
  };
  const options = { capture: true, passive: false };
  addEventListener('wheel', (event) => take(event, '${ZOOM} ' + JSON.stringify({ deltaY: event.deltaY })), options);
  addEventListener('keydown', (event) => event.key === '0' && take(event, '${ZOOM_RESET}'), options);
})()`;

/**
 * Evaluates to a number of CSS pixels. A missing element counts as 0 and innerWidth is the floor:
 * a window of 800 with a body that scrolls to 1280 gives 1280, and a narrow page gives 800.
 */
export const CONTENT_WIDTH_SCRIPT = `Math.max(
  innerWidth,
  ...[document.getElementById('main-stage'), document.body, document.documentElement].map((box) => box?.scrollWidth ?? 0),
)`;

export type PageMessage = { kind: 'navigate'; url: string } | { kind: 'zoom'; deltaY: number } | { kind: 'reset-zoom' };

/** Any page can write these lines, so none may ask for more than a page can do by itself. */
export function parsePageMessage(line: string): PageMessage | undefined {
  const readField = (name: string) => {
    // Without a brace indexOf gives -1, so only the last character is parsed, and that can't be an
    // object.
    const fields = parseJson(line.slice(line.indexOf('{')));
    return isRecord(fields) ? fields[name] : undefined;
  };
  if (line.includes(NAVIGATE)) {
    const url = readField('url');
    // The script's own check ran in the page, so the address is tested again here before it counts
    // as a request.
    return typeof url === 'string' && isHttpAddress(url) ? { kind: 'navigate', url } : undefined;
  }
  if (line.includes(ZOOM)) {
    const deltaY = readField('deltaY');
    // Only the type is checked, not the size; stepZoom looks at nothing but whether the value is
    // negative.
    return typeof deltaY === 'number' ? { kind: 'zoom', deltaY } : undefined;
  }
  return line.includes(ZOOM_RESET) ? { kind: 'reset-zoom' } : undefined;
}
