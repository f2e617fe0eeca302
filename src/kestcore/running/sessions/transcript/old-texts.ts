import { isUtf8 } from 'node:buffer';
import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { isRecord } from '../../../../common/values.ts';
import { readWhole } from '../../../data/files/content.ts';

/**
 * Some agents give the new text alone, also for a file that they replace, and it would look as if it were new. Reads the
 * present text of each such file while the agent still waits; nothing when there is none.
 */
export async function readOldTexts({ content }: ToolCallUpdate): Promise<ToolCallContent[] | undefined> {
  if (!content?.some(lacksOldText)) return undefined;
  return Promise.all(
    content.map(async (item) => (lacksOldText(item) ? { ...item, oldText: await readAnyText(item.path) } : item)),
  );
}

/**
 * Some agents name only the words that they replace. What they would do is told with whole lines, in their places and
 * among their neighbours, and for each place where the words stand.
 */
export function widenPassages({ content, rawInput }: ToolCallUpdate): Promise<ToolCallContent[]> {
  const isForAll = isRecord(rawInput) && rawInput.replace_all === true;
  return Promise.all(
    (content ?? []).map(async (item) => {
      if (item.type !== 'diff' || !item.oldText) return item;
      const { path, oldText, newText } = item;
      const parts = (await readAnyText(path))?.split(oldText) ?? [];
      // Of several places, nobody says which one is meant.
      if (parts.length < 2 || (parts.length > 2 && !isForAll)) return item;
      return { ...item, oldText: parts.join(oldText), newText: parts.join(newText) };
    }),
  );
}

/** Also in an older encoding, as spreadsheets write it. Nothing when there is no file yet, or none with text. */
async function readAnyText(path: string): Promise<string | undefined> {
  const bytes = await readWhole(path).catch(() => undefined);
  if (!bytes || bytes.includes(0)) return undefined;
  return bytes.toString(isUtf8(bytes) ? 'utf8' : 'latin1');
}

/** Its next report of the same change would leave them out again. */
export function keepOldTexts(changes: ToolCallUpdate, former: ToolCallUpdate | undefined): ToolCallUpdate {
  if (!changes.content?.some(lacksOldText)) return changes;
  const known = new Map(former?.content?.flatMap((item) => (item.type === 'diff' ? [[item.path, item.oldText]] : [])));
  const content = changes.content.map((item) =>
    lacksOldText(item) ? { ...item, oldText: known.get(item.path) } : item,
  );
  return { ...changes, content };
}

function lacksOldText(item: ToolCallContent): item is Extract<ToolCallContent, { type: 'diff' }> {
  return item.type === 'diff' && (item.oldText === undefined || item.oldText === null);
}
