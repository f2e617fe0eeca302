import { z } from 'zod';
import { hasErrorCode } from '../../../../common/values.ts';
import { makeFoldersFor } from '../../../base/folders.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { type EncodedText, encodeText } from '../../../data/files/encoding.ts';
import { documentTypeOf } from '../../../data/office/text/read.ts';
import { defineTool, type Operation, type ToolContext } from './tool.ts';
import { locate, readText } from './workspace.ts';

// A larger diff could not be read by anyone, and might be too long for one message.
const MAX_DIFF_LENGTH = 2_000_000;

const BYTE_ORDER_MARK = '\uFEFF';

const path = z.string().describe('Absolute, or relative to the workspace');

export const writeFileTool = defineTool(
  {
    name: 'WriteFile',
    kind: 'edit',
    description: 'Create a text file, with its folders, or replace all of the content of one that you have read.',
    input: z.object({ path, content: z.string() }),
  },
  (input, context) =>
    prepareChange('Write', input.path, context, (text, isSeen) => {
      // Somebody may have written in it since, and would lose that.
      if (text && !isSeen) {
        throw new Error(
          `${input.path} holds text that you have not seen; read it first, or use Edit for a piece of it`,
        );
      }
      // Spreadsheets would take a text that has lost its mark for one of another encoding.
      const isMarkLost = text?.startsWith(BYTE_ORDER_MARK) && !input.content.startsWith(BYTE_ORDER_MARK);
      return (isMarkLost ? BYTE_ORDER_MARK : '') + withBreaksOf(text, input.content);
    }),
);

export const editTool = defineTool(
  {
    name: 'Edit',
    kind: 'edit',
    description:
      'Replace a piece of a text file. old_string must match exactly, and only once unless replace_all is set.',
    input: z.object({
      path,
      old_string: z.string().min(1),
      new_string: z.string(),
      replace_all: z.boolean().default(false),
    }),
  },
  (input, context) =>
    prepareChange('Edit', input.path, context, (text) => {
      if (text === undefined) throw new Error(`${input.path} does not exist`);
      const parts = text.split(withBreaksOf(text, input.old_string));
      if (parts.length === 1) throw new Error(`old_string was not found in ${input.path}`);
      if (parts.length > 2 && !input.replace_all) {
        throw new Error(`old_string occurs ${parts.length - 1} times in ${input.path}; give more of its surroundings`);
      }
      return parts.join(withBreaksOf(text, input.new_string));
    }),
);

/** Models write "\n" whatever the file has. */
function withBreaksOf(text = '', piece: string): string {
  return /\r\n/.test(text) && !/(?<!\r)\n/.test(text) ? piece.replace(/\r?\n/g, '\r\n') : piece;
}

type Change = (text: string | undefined, isSeen: boolean) => string;

async function prepareChange(verb: string, given: string, context: ToolContext, change: Change): Promise<Operation> {
  const { root, shown, place } = await locate(context.workspace, given);
  const title = `${verb} ${shown}`;
  try {
    return {
      title,
      reach: { type: 'edit', ...place },
      ...(await planChange(place.path, shown, root, context, change)),
    };
  } catch (error) {
    // Why a change cannot be made tells what the file holds, so hearing it takes the right to read the file.
    return { title, reach: { type: 'read', ...place }, run: () => Promise.reject(error) };
  }
}

async function planChange(
  file: string,
  shown: string,
  root: string,
  { projectFolders = [], seenFiles }: ToolContext,
  change: Change,
): Promise<Pick<Operation, 'preview' | 'run'>> {
  const old = await readIfPresent(file);
  const oldText = old?.text;
  const isSeen = oldText !== undefined && seenFiles.hasWhole(file, oldText);
  const newText = change(oldText, isSeen);
  // A PDF can be written by hand.
  if (!oldText && documentTypeOf(file) && !newText.startsWith('%PDF')) {
    throw new Error(`${shown} would be a plain text that no program opens. Make it with a command or a script instead`);
  }
  const content = await encodeText(newText, old);
  const isShowable = (oldText ?? '').length + newText.length <= MAX_DIFF_LENGTH;
  return {
    preview: isShowable ? { type: 'diff', path: file, oldText, newText } : undefined,
    async run() {
      // The request may have stood open for long, and the user approved the change against what was shown.
      if ((await readIfPresent(file))?.text !== oldText)
        throw new Error(`${shown} has changed meanwhile; read it again`);
      await makeFoldersFor(file, [root, ...projectFolders]);
      replaceFile(file, content);
      if (isSeen || !oldText) seenFiles.addWhole(file, newText);
      if (newText === oldText) return `${shown} stays as it is: its line ends and byte order mark are kept`;
      return `${oldText === undefined ? 'Created' : 'Changed'} ${shown}`;
    },
  };
}

async function readIfPresent(file: string): Promise<EncodedText | undefined> {
  try {
    return await readText(file);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
