import { isRecord } from '../../../../common/values.ts';

const START = /^(\s|<!--.*?-->)*(<!doctype[^>]*>)?\s*(<html(\s[^>]*)?>)?\s*(<head(\s[^>]*)?>)?/is;
const OWN_BASE = /<base\s/i;

/**
 * A frame without an address resolves links against the window's, and would load the application in itself. With this
 * base "#part" stays in the document, and a link to a neighbouring file, which has no address then, is reported.
 */
const LINK_RULES = `<base href="about:srcdoc"><script>{
const leadsNowhere = (address) => {
  try {
    return !new URL(address, document.baseURI);
  } catch {
    return true;
  }
};
addEventListener('click', (event) => {
  const address = event.target.closest?.('a[href]')?.getAttribute('href');
  if (address === undefined || event.defaultPrevented || !leadsNowhere(address)) return;
  event.preventDefault();
  parent.postMessage({ link: address }, '*');
});
addEventListener('submit', (event) => {
  if (leadsNowhere(event.target.getAttribute('action') || '')) event.preventDefault();
});
document.currentScript.remove();
}</script>`;

export function addFrameLinks(html: string): string {
  return OWN_BASE.test(html) ? html : html.replace(START, (start) => start + LINK_RULES);
}

export function readFrameLink(message: unknown): string {
  return isRecord(message) && typeof message.link === 'string' ? message.link : '';
}
