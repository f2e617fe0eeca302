import { isUtf8 } from 'node:buffer';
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
  /** What was in the files that the user has allowed to replace, by path. */
  const allowed = new Map<string, Buffer | undefined>();

  /** Nothing when there is no such file. */
  async function load(path: string): Promise<Buffer | undefined> {
    try {
      return await readFile(resolve(workspace, path));
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
  }

  /** Nothing when there is no such file. */
  async function read({ path, line, limit }: Omit<ReadTextFileRequest, 'sessionId'>): Promise<string | undefined> {
    const bytes = await load(path);
    // Written back, an older encoding would have lost every letter beyond ASCII.
    if (bytes && !isUtf8(bytes)) throw new Error(`${path} is not a UTF-8 text file`);
    const lines = bytes?.toString().split('\n');
    const first = Math.max((line ?? 1) - 1, 0);
    return lines?.slice(first, first + (limit ?? lines.length)).join('\n');
  }

  /** Until the agent writes, others may, and what was allowed is to replace the text that the user has seen. */
  function noteAllowed(files: ReadonlyMap<string, Buffer | undefined>): void {
    for (const [path, bytes] of files) allowed.set(resolve(workspace, path), bytes);
  }

  async function write({ path, content }: Omit<WriteTextFileRequest, 'sessionId'>): Promise<void> {
    const file = resolve(workspace, path);
    const before = allowed.get(file);
    // A file that was absent may be there by now.
    const isChanged = allowed.delete(file) && !isSame(before, await load(file));
    if (isChanged) {
      throw new Error(`${path} has changed since you asked; read it again`);
    }
    await makeFoldersFor(file, [workspace, ...listProjectFolders()]);
    replaceFile(file, content);
    onWrite(file, content);
  }

  return { read, write, noteAllowed };
}

const isSame = (before: Buffer | undefined, now: Buffer | undefined) =>
  before && now ? before.equals(now) : before === now;
