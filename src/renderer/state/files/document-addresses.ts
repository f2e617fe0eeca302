/** For documents that are read from a file, whose addresses were written for another place. */

const WIKI_PAGE = /https:\/\/github\.com\/([^/\s]+)\/([^/\s]+)\/wiki\/([^\s)"'>]+)/gi;
const LINKING_TAG = /<(?:img|a)\s[^>]*>/gi;
const ADDRESS_ATTRIBUTE = /\b(?:src|href)\s*=\s*(?:"[^"]*"|'[^']*')/gi;

export function isAbsoluteUrl(text: string): boolean {
  return /^(https?|data|blob|file):/i.test(text);
}

/** Both paths lie within one root, which ".." cannot leave; the result has no slash in front. */
export function resolveRelativePath(base: string, relative: string): string {
  const segments: string[] = [];
  for (const segment of `${base}/${relative}`.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment !== '.' && segment !== '') segments.push(segment);
  }
  return segments.join('/');
}

/** The file that a relative address in the document at `documentPath` leads to. Nothing for any other address. */
export function resolveLinkedPath(documentPath: string, link: string): string | undefined {
  const { address } = splitLine(link);
  if (/^([a-z][a-z\d+.-]*:|[/\\#?]|$)/i.test(address)) return undefined;
  const path = documentPath.replaceAll('\\', '/');
  const root = path.startsWith('/') ? '/' : '';
  return root + resolveRelativePath(path.replace(/[^/]*$/, ''), getNamedPath(address));
}

/** As in "src/a.ts:12:5", "src/a.ts:12-20" and "src/a.ts#L12-L20". */
export function splitLine(link: string): { address: string; line?: number; column?: number } {
  const [, address = link, line, column] = /^([^:]+\.\w+)(?::|#L)(\d+)(?::(\d+)|-L?\d+)?$/.exec(link) ?? [];
  return { address, ...(line && { line: Number(line) }), ...(column && { column: Number(column) }) };
}

/** Where no extension precedes it, a "#" may belong to the name, as in "Ticket #12", or not, as in "LICENSE#part". */
export function dropFragment(path: string): string {
  return path.replace(/#[^#/\\]*$/, '');
}

/** Without a query or a fragment. Before the extension both signs belong to the name, as in "Plan #2.png". */
export function getNamedPath(address: string): string {
  return decodeAddress(address.replace(/(\.\w+)[?#].*/s, '$1')).replaceAll('\\', '/');
}

export function decodeAddress(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    // A bare percent sign belongs to the name.
    return text;
  }
}

/** For one address. In a whole text it would change the code too. */
export function stripFileScheme(address: string): string {
  return address.replace(/^file:\/\//i, '');
}

export function escapeBareAmpersands(text: string): string {
  return text.replace(/&(?!#?[a-z\d]+;)/gi, '&amp;');
}

/** A wiki's own addresses answer with a page around the file; those of the raw host with the file. */
export function normalizeMarkdownHtmlLinks(html: string): string {
  return html
    .replace(WIKI_PAGE, 'https://raw.githubusercontent.com/wiki/$1/$2/$3')
    .replace(LINKING_TAG, (tag) => tag.replace(ADDRESS_ATTRIBUTE, escapeBareAmpersands));
}

export function toFileUrl(path: string): string {
  const encoded = encodeURI(path.replaceAll('\\', '/').toWellFormed()).replace(/[?#]/g, encodeURIComponent);
  return `file://${/^[a-z]:/i.test(path) ? '/' : ''}${encoded}`;
}
