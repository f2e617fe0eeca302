import mammoth from 'mammoth';
import { openParts } from './parts.ts';

const BLOCK_END = /<\/(?:p|h\d|li|tr|table|ol|ul)>(?!<\/t[dh]>)/g;

/** Gives the text as HTML, which keeps headings, lists and tables. What stands beside the text follows it. */
export async function readWord(buffer: Buffer): Promise<string> {
  const convertImage = mammoth.images.imgElement(async () => ({ src: '' }));
  const { value } = await mammoth.convertToHtml({ buffer }, { convertImage, externalFileAccess: false });
  const { readAll } = await openParts(buffer);
  const drawn = await readAll('Charts and diagrams', /^word\/(charts\/chart|diagrams\/data)\d*\.xml$/);
  const onPages = await readAll('Headers and footers', /^word\/(header|footer)\d*\.xml$/);
  return value.replace(BLOCK_END, '$&\n') + drawn + onPages;
}
