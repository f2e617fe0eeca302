import { defaultUrlTransform } from 'react-markdown';
import { splitLine, stripFileScheme } from '../../../state/files/document-addresses.ts';
import { resolveFileLinkPath } from '../file-links.ts';

export const DOCUMENT_ID_PREFIX = 'user-content-';

/** Empties the address of a link or image unless it is a file, an embedded picture, or has a harmless scheme. */
export function filterAddress(written: string, attribute: string): string {
  const address = stripFileScheme(written);
  const isPicture = attribute === 'src' && /^(data:image\/|blob:)/i.test(address);
  // "a.ts:12" is no scheme.
  return isPicture || resolveFileLinkPath(address) || splitLine(address).line ? address : defaultUrlTransform(address);
}
