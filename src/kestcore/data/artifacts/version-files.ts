import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { replaceFile } from '../../base/replace-file.ts';

const READ_ONLY = 0o444;

/** Each version as a file of its own, for what needs a path: agents, the preview, the system's applications. */
export function createVersionFiles(dataFolder: string) {
  // A conversation's id may be chosen by its creator.
  const folderOf = (conversationId: string) =>
    join(dataFolder, 'versions', Buffer.from(conversationId).toString('hex'));

  return {
    pathOf: (conversationId: string, versionId: string, name: string) =>
      join(folderOf(conversationId), versionId, name),

    /** Also repairs a file that has been changed or removed. */
    ensure(path: string, bytes: Uint8Array): void {
      if (existsSync(path) && readFileSync(path).equals(bytes)) return;
      rmSync(path, { force: true });
      mkdirSync(dirname(path), { recursive: true });
      replaceFile(path, bytes);
      chmodSync(path, READ_ONLY);
    },

    forget: (conversationId: string) => rm(folderOf(conversationId), { recursive: true, force: true }),
  };
}
