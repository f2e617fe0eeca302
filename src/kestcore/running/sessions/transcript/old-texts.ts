import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { readText } from '../../../data/files/content.ts';

/**
 * Some agents give the new text alone, also for a file that they replace, and it would look as if it were new. Reads the
 * present text of each such file while the agent still waits; nothing when there is none.
 */
export async function readOldTexts({ content }: ToolCallUpdate): Promise<ToolCallContent[] | undefined> {
  if (!content?.some(lacksOldText)) return undefined;
  const read = content.map(async (item) =>
    // What cannot be read is no text, or no file yet.
    lacksOldText(item) ? { ...item, oldText: await readText(item.path).catch(() => undefined) } : item,
  );
  return Promise.all(read);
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
