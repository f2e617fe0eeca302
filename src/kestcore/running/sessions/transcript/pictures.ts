import { hash } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ImageContent } from '@agentclientprotocol/sdk/unstable';
import { replaceFile } from '../../../base/replace-file.ts';

const PICTURE_TYPE = /^image\/(png|jpeg|gif|webp|avif|bmp|svg)(\+xml)?$/;

export type Pictures = ReturnType<typeof createPictures>;

/** The pictures that tools return, as files, so that rows stay small. By project, since a fork shows its parent's. */
export function createPictures(dataFolder: string) {
  const folderOf = (projectId = '') => join(dataFolder, 'tool-pictures', hash('sha256', projectId).slice(0, 16));

  /** Gives the file's path; nothing when it is no picture that a window can draw, or cannot be kept. */
  function keep(projectId: string | undefined, { data, mimeType }: ImageContent): string | undefined {
    const [, extension] = PICTURE_TYPE.exec(mimeType) ?? [];
    if (!extension || data === '') return undefined;
    const path = join(folderOf(projectId), `${hash('sha256', data).slice(0, 16)}.${extension}`);
    try {
      mkdirSync(folderOf(projectId), { recursive: true });
      if (!existsSync(path)) replaceFile(path, Buffer.from(data, 'base64'));
      return path;
    } catch (error) {
      console.warn("[sessions] A tool's picture could not be kept:", error);
      return undefined;
    }
  }

  return { keep, forget: (projectId: string | undefined) => rm(folderOf(projectId), { recursive: true, force: true }) };
}
