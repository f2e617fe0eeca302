import { posix } from 'node:path';
import { parseXML } from '@borgar/simple-xml';
import JSZip from 'jszip';

const MAIN_PART = 'ppt/presentation.xml';

/** The slides in the order in which they are shown, each with its notes. */
export async function readPresentation(bytes: Buffer): Promise<string> {
  const zip = await JSZip.loadAsync(bytes);
  const parse = async (path: string) => parseXML((await zip.file(path)?.async('text')) ?? '<none/>');

  async function listRelated(path: string) {
    const { dir, base } = posix.parse(path);
    const relations = (await parse(`${dir}/_rels/${base}.rels`)).getElementsByTagName('Relationship');
    return relations.map((relation) => ({
      id: relation.getAttribute('Id'),
      type: posix.basename(relation.getAttribute('Type') ?? ''),
      path: posix.resolve('/', dir, relation.getAttribute('Target') ?? '').slice(1),
    }));
  }

  async function readParagraphs(path: string): Promise<string> {
    const paragraphs = (await parse(path)).getElementsByTagName('p');
    const texts = paragraphs.map((paragraph) =>
      paragraph
        .getElementsByTagName('*')
        .map(({ tagName, textContent }) => (tagName === 't' ? textContent : tagName === 'br' ? '\n' : ''))
        .join(''),
    );
    return texts.filter((text) => text.trim()).join('\n');
  }

  const parts = await listRelated(MAIN_PART);
  const slides: string[] = [];
  for (const slide of (await parse(MAIN_PART)).getElementsByTagName('sldId')) {
    const path = parts.find(({ id }) => id === slide.getAttribute('r:id'))?.path;
    if (!path) continue;
    const notes = (await listRelated(path)).find(({ type }) => type === 'notesSlide');
    const spoken = notes && (await readParagraphs(notes.path));
    slides.push(`[Slide ${slides.length + 1}]\n${await readParagraphs(path)}\n${spoken ? `[Notes]\n${spoken}\n` : ''}`);
  }
  return slides.join('\n');
}
