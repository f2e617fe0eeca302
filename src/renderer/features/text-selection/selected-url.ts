import { parseUrl } from '../../../common/values.ts';

/** The web address that a selection is, or that of the one link in which it lies. */
export function resolveSelectedUrl(text: string, anchor: Node | null, focus: Node | null): string | undefined {
  const link = findLink(anchor);
  return parseHttpUrl(text) ?? (link && link === findLink(focus) ? parseHttpUrl(link.href) : undefined);
}

function parseHttpUrl(text: string): string | undefined {
  const url = /\s/.test(text.trim()) ? undefined : parseUrl(text.trim());
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined;
}

function findLink(node: Node | null): HTMLAnchorElement | undefined {
  const link = (node instanceof Element ? node : node?.parentElement)?.closest('a');
  // The address of a link to a footnote is that of the window itself.
  return link instanceof HTMLAnchorElement && !link.getAttribute('href')?.startsWith('#') ? link : undefined;
}
