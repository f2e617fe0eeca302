import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { ReadTextFileRequest, ToolCallUpdate, WriteTextFileRequest } from '@agentclientprotocol/sdk/unstable';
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
  /** What was in the files that the user was asked about, by path. */
  const asked = new Map<string, Buffer | undefined>();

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

  /**
   * While the user decides, the files may be edited, and what was allowed was to replace the text of that moment. Gives the
   * function that forgets it, for when nothing was allowed.
   */
  async function noteAsked({ content }: ToolCallUpdate): Promise<() => void> {
    const files = (content ?? []).flatMap((item) => (item.type === 'diff' ? resolve(workspace, item.path) : []));
    for (const path of files) asked.set(path, await load(path).catch(() => undefined));
    return () => {
      for (const path of files) asked.delete(path);
    };
  }

  async function write({ path, content }: Omit<WriteTextFileRequest, 'sessionId'>): Promise<void> {
    const file = resolve(workspace, path);
    const before = asked.get(file);
    // One that was absent may be there by now.
    const isChanged = asked.delete(file) && !isSame(before, await load(file));
    if (isChanged) {
      throw new Error(`${path} has changed since you asked; read it again`);
    }
    await makeFoldersFor(file, [workspace, ...listProjectFolders()]);
    replaceFile(file, content);
    onWrite(file, content);
  }

  return { read, write, noteAsked };
}

const isSame = (before: Buffer | undefined, now: Buffer | undefined) =>
  before && now ? before.equals(now) : before === now;
