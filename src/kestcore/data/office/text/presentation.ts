import { posix } from 'node:path';
import { openParts } from './parts.ts';

const MAIN_PART = 'ppt/presentation.xml';

/** The slides in the order in which they are shown, each with its notes. */
export async function readPresentation(bytes: Buffer): Promise<string> {
  const { parse, readParagraphs } = await openParts(bytes);

  async function listRelated(path: string) {
    const { dir, base } = posix.parse(path);
    const relations = (await parse(`${dir}/_rels/${base}.rels`)).getElementsByTagName('Relationship');
    return relations.map((relation) => ({
      id: relation.getAttribute('Id'),
      type: posix.basename(relation.getAttribute('Type') ?? ''),
      path: posix.resolve('/', dir, relation.getAttribute('Target') ?? '').slice(1),
    }));
  }

  const parts = await listRelated(MAIN_PART);
  const slides: string[] = [];
  for (const slide of (await parse(MAIN_PART)).getElementsByTagName('sldId')) {
    const path = parts.find(({ id }) => id === slide.getAttribute('r:id'))?.path;
    if (!path) continue;
    const related = await listRelated(path);
    const readRelated = async (...types: string[]) => {
      const texts = await Promise.all(
        related.filter(({ type }) => types.includes(type)).map((part) => readParagraphs(part.path)),
      );
      return texts.map((text) => text && `${text}\n`).join('');
    };
    const drawn = await readRelated('diagramData', 'chart');
    const spoken = await readRelated('notesSlide');
    slides.push(
      `[Slide ${slides.length + 1}]\n${await readParagraphs(path)}\n${drawn}${spoken && `[Notes]\n${spoken}`}`,
    );
  }
  return slides.join('\n');
}
