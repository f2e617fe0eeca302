import { defaultUrlTransform } from 'react-markdown';
import { stripFileScheme } from '../../../state/files/document-addresses.ts';
import { resolveFileLinkPath } from '../file-links.ts';

export const DOCUMENT_ID_PREFIX = 'user-content-';

/** Empties the address of a link or image unless it is a file, an embedded picture, or has a harmless scheme. */
export function filterAddress(written: string, attribute: string): string {
  const address = stripFileScheme(written);
  const isPicture = attribute === 'src' && /^(data:image\/|blob:)/i.test(address);
  return isPicture || resolveFileLinkPath(address) ? address : defaultUrlTransform(address);
}
