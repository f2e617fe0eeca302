import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { constants, copyFile, link, mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { basename, dirname, join } from 'node:path';
import { MAX_UPLOAD_BYTES, withoutUploadSuffix } from '../../../common/records/file.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { resolveInside } from './confinement.ts';
import { receiveUploadForm } from './upload-form.ts';

const UPLOADS_FOLDER = 'uploads';
/** File systems allow 255 for the whole name. */
const MAX_STEM_BYTES = 200;
const FOLDER_NAME = /^[\w-]{1,128}$/;

export interface UploadPlaces {
  workFolder: string;
  /** The workspace that is to receive this conversation's uploads, if any is. */
  findWorkspace(conversationId: string): string | undefined;
}

export type Uploads = ReturnType<typeof createUploads>;

export function createUploads({ workFolder, findWorkspace }: UploadPlaces, maxBytes = MAX_UPLOAD_BYTES) {
  const sharedFolder = join(workFolder, UPLOADS_FOLDER);
  const partsFolder = join(sharedFolder, '.incoming');
  let swept: Promise<void> | undefined;

  /** Where a conversation's uploads lie. Those that were never sent are named by no message, and are found here. */
  const findFolder = (conversationId = '') =>
    FOLDER_NAME.test(conversationId) ? join(sharedFolder, conversationId) : undefined;

  /** Answers the stored file's absolute path. An upload that fails or is cut off leaves nothing behind. */
  async function receive(request: IncomingMessage, signal: AbortSignal): Promise<string> {
    swept ??= sweep(partsFolder);
    await swept;
    await mkdir(partsFolder, { recursive: true });
    const part = join(partsFolder, randomUUID());
    try {
      // The conversation is named after the file in the form, so the place is known only at the end.
      const { fileName, conversationId } = await receiveUploadForm(request, part, maxBytes, signal);
      const workspace = conversationId && findWorkspace(conversationId);
      // A workspace that was moved away must not come back with nothing but this file.
      const isThere = workspace && existsSync(workspace);
      const folder = isThere ? await resolveInside(workspace, UPLOADS_FOLDER) : findFolder(conversationId);
      return await store(part, folder ?? sharedFolder, fileName);
    } finally {
      await rm(part, { force: true });
    }
  }

  /**
   * For a conversation that was deleted. Of the files that somebody has attached, which may lie anywhere, only those go
   * that were uploaded here.
   */
  async function removeUnused(
    conversationId: string,
    attached: readonly string[],
    isUsed: (name: string) => boolean,
  ): Promise<void> {
    const folder = findFolder(conversationId);
    const received = folder ? await readdir(folder).catch(() => []) : [];
    const isOwn = (path: string) =>
      [dirname(path), dirname(dirname(path))].includes(sharedFolder) && withoutUploadSuffix(path) !== path;
    const paths = [...attached, ...received.map((name) => join(folder ?? '', name))];
    const unused = paths.filter((path) => isOwn(path) && !isUsed(basename(path)));
    await Promise.all(unused.map((path) => rm(path, { force: true }))).catch((error: unknown) =>
      console.warn('[files] An upload could not be deleted:', error),
    );
    // The folder stays when a file is left in it.
    if (folder) await rmdir(folder).catch(() => {});
  }

  return { receive, removeUnused };
}

/** Removes what a killed backend was still receiving. */
async function sweep(partsFolder: string): Promise<void> {
  await rm(partsFolder, { recursive: true, force: true }).catch((error: unknown) =>
    console.warn('[files] Unfinished uploads could not be removed:', error),
  );
}

async function store(part: string, folder: string, sentName: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const { stem, extension } = splitName(sentName);
  // Windows show the name without exactly this suffix, so a name that is taken gets the next millisecond.
  for (let stamp = Date.now(); ; stamp += 1) {
    const path = join(folder, `${stem}_kestui_${stamp}${extension}`);
    try {
      // A link costs nothing, but not every file system has them, and none has them across disks.
      await link(part, path).catch(() => copyFile(part, path, constants.COPYFILE_EXCL));
      return path;
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error;
    }
  }
}

function splitName(sentName: string): { stem: string; extension: string } {
  const name = sentName.replace(/^.*[\\/]/s, '').replace(/[<>:"|?*\p{Cc}]/gu, '_');
  const extension = /(?<=.)\.\w{1,16}$/.exec(name)?.[0] ?? '';
  const stem = name.slice(0, name.length - extension.length).trim();
  const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(MAX_STEM_BYTES));
  return { stem: stem.slice(0, read) || 'file', extension };
}
