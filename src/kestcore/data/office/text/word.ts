import mammoth from 'mammoth';

const BLOCK_END = /<\/(?:p|h\d|li|tr|table|ol|ul)>(?!<\/t[dh]>)/g;

/** As HTML, which keeps headings, lists and tables. */
export async function readWord(buffer: Buffer): Promise<string> {
  const convertImage = mammoth.images.imgElement(async () => ({ src: '' }));
  const { value } = await mammoth.convertToHtml({ buffer }, { convertImage, externalFileAccess: false });
  return value.replace(BLOCK_END, '$&\n');
}
