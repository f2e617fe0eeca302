import { readdir } from 'node:fs/promises';
import { basename } from 'node:path';
import { z } from 'zod';
import { withoutUploadSuffix } from '../../../../common/records/file.ts';
import { readWhole } from '../../../data/files/content.ts';
import { isPicture, toModelPictures } from '../../../data/files/model-picture.ts';
import { mediaTypeOf } from '../../../data/files/service.ts';
import { readDocumentText } from '../../../data/office/text/read.ts';
import { linesOf } from './seen-files.ts';
import { defineTool } from './tool.ts';
import { locate, readText } from './workspace.ts';

const MAX_PAGE_LENGTH = 60_000;
const MAX_ENTRIES = 1_000;

export const readFileTool = defineTool(
  {
    name: 'ReadFile',
    kind: 'read',
    description:
      'Read a text file, the text of a PDF, Word, Excel or PowerPoint file, or look at a picture. A long text comes in pages; the end of each says how to go on.',
    input: z.object({
      path: z.string().describe('Absolute, or relative to the workspace'),
      offset: z.number().min(1).default(1).describe('The first line to read'),
      limit: z.number().min(1).default(2_000).describe('How many lines to read'),
    }),
  },
  async ({ path: given, offset, limit }, { workspace, seenFiles, signal }) => {
    const { shown, place } = await locate(workspace, given);
    const sentName = withoutUploadSuffix(shown);
    return {
      title: `Read ${sentName === shown ? shown : basename(sentName)}`,
      reach: { type: 'read', ...place },
      async run() {
        if (isPicture(mediaTypeOf(place.path))) {
          const { size, pictures } = await toModelPictures(await readWhole(place.path));
          return { text: `[A picture of ${size}]`, pictures };
        }
        const document = await readDocumentText(place.path, signal);
        if (document !== undefined) return pageOf(document, offset, limit).page;
        const { text } = await readText(place.path);
        const { page, seenUntil } = pageOf(text, offset, limit);
        seenFiles.addPage(place.path, text, offset, seenUntil);
        return page;
      },
    };
  },
);

export const listDirectoryTool = defineTool(
  {
    name: 'ListDirectory',
    kind: 'read',
    description: 'List the entries of a folder. Folders end in "/".',
    input: z.object({ path: z.string().default('.').describe('Absolute, or relative to the workspace') }),
  },
  async ({ path: given }, { workspace }) => {
    const { shown, place } = await locate(workspace, given);
    return {
      title: `List ${shown}`,
      reach: { type: 'read', ...place, onlyNames: true },
      async run() {
        const entries = await readdir(place.path, { withFileTypes: true });
        const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
        const rest = names.length > MAX_ENTRIES ? [`[${names.length - MAX_ENTRIES} more entries]`] : [];
        return [...names.slice(0, MAX_ENTRIES), ...rest].join('\n') || '[The folder is empty]';
      },
    };
  },
);

function pageOf(text: string, firstLine: number, limit: number): { page: string; seenUntil: number } {
  if (text === '') return { page: '[The file is empty]', seenUntil: 1 };
  const lines = linesOf(text);
  if (firstLine > lines.length) throw new Error(`The file has only ${lines.length} lines`);
  let page = '';
  let next = firstLine;
  for (const line of lines.slice(firstLine - 1, firstLine - 1 + limit)) {
    if (page !== '' && page.length + line.length > MAX_PAGE_LENGTH) break;
    page += line.length > MAX_PAGE_LENGTH ? `${line.slice(0, MAX_PAGE_LENGTH)}[The line is cut here]\n` : line;
    next += 1;
  }
  const rest = next > lines.length ? '' : `[${lines.length} lines in all; go on with offset ${next}]`;
  // A line that is cut stands alone on its page, and was not seen.
  const isCut = (lines[firstLine - 1] ?? '').length > MAX_PAGE_LENGTH;
  return { page: page + rest, seenUntil: isCut ? firstLine : next };
}
