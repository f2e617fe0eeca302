import mammoth from 'mammoth';
import { writeOutNumbers } from './numbering.ts';
import { openParts } from './parts.ts';

const BLOCK_END = /<\/(?:p|h\d|li|tr|table|ol|ul)>(?!<\/t[dh]>)/g;

/** What stands before and after a part of a formula when it is written in one line. */
const IN_LINE: Record<string, readonly [string, string]> = {
  num: ['(', ')/'],
  den: ['(', ')'],
  sup: ['^(', ')'],
  sub: ['_(', ')'],
  deg: ['[', ']'],
  rad: ['√(', ')'],
  d: ['(', ')'],
  e: ['', ' '],
};

/** Gives the text as HTML, which keeps headings, lists and tables. What stands beside the text follows it. */
export async function readWord(buffer: Buffer): Promise<string> {
  const convertImage = mammoth.images.imgElement(async () => ({ src: '' }));
  const { parse, readAll, rewrite } = await openParts(buffer);
  const [numbering, styles] = await Promise.all(['word/numbering.xml', 'word/styles.xml'].map(parse));
  // The library passes over both.
  const written = await rewrite('word/document.xml', (document) =>
    writeOutFormulas(writeOutNumbers(document, numbering?.root, styles?.root)),
  );
  const options = { convertImage, externalFileAccess: false };
  const { value } = await mammoth.convertToHtml({ buffer: written }, options);
  const drawn = await readAll('Charts and diagrams', /^word\/(charts\/chart|diagrams\/data)\d*\.xml$/);
  const onPages = await readAll('Headers and footers', /^word\/(header|footer)\d*\.xml$/);
  return value.replace(BLOCK_END, '$&\n') + drawn + onPages;
}

function writeOutFormulas(document: string): string {
  return document.replace(/<\/?m:oMathPara>/g, '').replace(/<m:oMath>(.*?)<\/m:oMath>/gs, (_, formula: string) => {
    const line = formula
      .replace(/<m:chr m:val="([^"]*)"\/>/g, '$1')
      .replace(/<(\/?)m:(\w+)>/g, (tag, isEnd: string, name: string) => IN_LINE[name]?.[isEnd ? 1 : 0] ?? tag)
      .replace(/<[^<>]*>/g, '');
    return `<w:r><w:t xml:space="preserve">${line}</w:t></w:r>`;
  });
}
