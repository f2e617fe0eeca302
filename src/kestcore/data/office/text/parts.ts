import { type Element, parseXML } from '@borgar/simple-xml';
import JSZip from 'jszip';

/** The parts of a document, for what its library does not read. */
export async function openParts(bytes: Buffer) {
  const zip = await JSZip.loadAsync(bytes);
  const parse = async (path: string) => parseXML((await zip.file(path)?.async('text')) ?? '<none/>');

  /** The paragraphs of a part, each in its line. */
  async function readParagraphs(path: string): Promise<string> {
    const { root } = await parse(path);
    const lines = root ? readText(root).split('\n') : [];
    return lines.filter((line) => line.trim()).join('\n');
  }

  /** The paragraphs of all parts with such names, under a heading. What several pages share comes once. */
  async function readAll(heading: string, names: RegExp): Promise<string> {
    const paths = Object.keys(zip.files).filter((path) => names.test(path));
    const texts = new Set(await Promise.all(paths.map(readParagraphs)));
    const text = [...texts].filter(Boolean).join('\n');
    return text && `\n[${heading}]\n${text}\n`;
  }

  /** The document with one of its parts changed, if it has that. */
  async function rewrite(path: string, change: (part: string) => string): Promise<Buffer> {
    const part = await zip.file(path)?.async('text');
    if (part === undefined) return bytes;
    return zip.file(path, change(part)).generateAsync({ type: 'nodebuffer' });
  }
  return { parse, readParagraphs, readAll, rewrite };
}

function readText(element: Element): string {
  const children = () => element.children.map(readText).join('');
  switch (element.tagName) {
    case 't':
      return element.children.length > 0 ? children() : element.textContent;
    // Of a chart, each row of its names and figures.
    case 'p':
    case 'tx':
    case 'cat':
    case 'val':
      return `\n${children()}\n`;
    case 'v':
      return `${element.textContent}\t`;
    case 'br':
      return '\n';
    case 'tab':
      return '\t';
    // Where tabs stop; and a drawing once more, for older programs.
    case 'pPr':
    case 'Fallback':
      return '';
    default:
      return children();
  }
}
