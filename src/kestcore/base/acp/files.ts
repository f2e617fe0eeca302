import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { ReadTextFileRequest, WriteTextFileRequest } from '@agentclientprotocol/sdk/unstable';
import { hasErrorCode } from '../../../common/values.ts';
import { makeFoldersFor } from '../folders.ts';
import { replaceFile } from '../replace-file.ts';

export type SessionFiles = ReturnType<typeof createSessionFiles>;

/**
 * Reads and writes for an agent. Not confined to the workspace: attachments and skills lie outside it, and the agent,
 * which runs with the user's rights anyway, has asked for permission before it calls.
 */
export function createSessionFiles(
  workspace: string,
  listProjectFolders: () => readonly string[],
  onWrite: (path: string, content: string) => void,
) {
  /** Nothing when there is no such file. */
  async function read({ path, line, limit }: ReadTextFileRequest): Promise<string | undefined> {
    try {
      const lines = (await readFile(resolve(workspace, path), 'utf8')).split('\n');
      const first = Math.max((line ?? 1) - 1, 0);
      return lines.slice(first, first + (limit ?? lines.length)).join('\n');
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
  }

  async function write({ path, content }: WriteTextFileRequest): Promise<void> {
    const file = resolve(workspace, path);
    await makeFoldersFor(file, [workspace, ...listProjectFolders()]);
    replaceFile(file, content);
    onWrite(file, content);
  }

  return { read, write };
}
