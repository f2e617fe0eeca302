import { resolve } from 'node:path';
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import { ABSENT_FILE_STAMP } from '../../../../common/records/preview.ts';
import { hasErrorCode } from '../../../../common/values.ts';
import { readMetadata, readText } from '../../../data/files/content.ts';
import type { SessionContext } from '../context.ts';

/** The text goes to every window. The tabs of a larger file are only marked as changed. */
const MAX_LIVE_BYTES = 2 * 1024 * 1024;
const CHANGING_KINDS = ['edit', 'delete', 'move'];

/** Tells the windows what is in the text files that an agent has changed, so that open tabs follow. */
export function createLiveFiles({ broadcast }: Pick<SessionContext, 'broadcast'>, workspace: string) {
  /** An update of a call carries only what is new. */
  const runningCalls = new Map<string, { kind?: string; paths: Set<string> }>();

  async function announce(path: string): Promise<void> {
    const file_path = resolve(workspace, path);
    try {
      // The stamp first: an older one only refuses a save, a newer one would let it overwrite.
      const { size, last_modified } = await readMetadata(file_path);
      if (size > MAX_LIVE_BYTES) return;
      const content = await readText(file_path);
      broadcast('fileStream.contentUpdate', { file_path, content, operation: 'write', last_modified });
    } catch (error) {
      // There is nothing to show of a folder, or of a file that is no text.
      if (!hasErrorCode(error, 'ENOENT')) return;
      const last_modified = ABSENT_FILE_STAMP;
      broadcast('fileStream.contentUpdate', { file_path, content: '', operation: 'delete', last_modified });
    }
  }

  /** For agents that write by themselves, and only report it. */
  function observe(update: SessionUpdate): void {
    if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return;
    const call = runningCalls.get(update.toolCallId) ?? { paths: new Set<string>() };
    call.kind = update.kind ?? call.kind;
    for (const { path } of update.locations ?? []) call.paths.add(path);
    for (const item of update.content ?? []) if (item.type === 'diff') call.paths.add(item.path);

    if (update.status === 'completed' || update.status === 'failed') runningCalls.delete(update.toolCallId);
    else runningCalls.set(update.toolCallId, call);
    if (update.status !== 'completed' || !CHANGING_KINDS.includes(call.kind ?? '')) return;
    for (const path of call.paths) void announce(path);
  }

  return { announce, observe };
}
