import { hash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileTypeFromBuffer, fileTypeFromFile } from 'file-type';
import { imageSize } from 'image-size';
import type { MediaKind, MediaResult } from '../../../common/records/media.ts';
import { translate } from '../../base/language/translator.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

const MEGABYTE = 1024 * 1024;
const MAX_REFERENCE_BYTES = 20 * MEGABYTE;
/** A larger picture could not be previewed. */
export const MAX_RESULT_BYTES = { image: 40 * MEGABYTE, video: 1024 * MEGABYTE };
const EXTENSIONS = {
  image: ['png', 'jpg', 'webp', 'gif', 'bmp', 'avif'],
  video: ['mp4', 'webm', 'mov', 'm4v'],
  audio: ['mp3', 'wav', 'm4a', 'ogg'],
};

export interface Reference {
  kind: keyof typeof EXTENSIONS;
  mime: string;
  extension: string;
  bytes: Buffer<ArrayBuffer>;
  /** Width by height, of a picture. */
  aspect?: number;
}

export interface ResultContent {
  chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
  /** The length, as far as the sender tells. */
  length: number;
}

/** What a file is, is told by its content and never by its name. */
export async function readReference(path: string): Promise<Reference> {
  const name = basename(path);
  const file = await stat(path);
  if (!file.isFile() || file.size > MAX_REFERENCE_BYTES) throw new Error(`${name} is no file of at most 20 MB`);
  const bytes = await readFile(path);
  const type = await fileTypeFromBuffer(bytes);
  const kind = (['image', 'video', 'audio'] as const).find((each) => EXTENSIONS[each].includes(type?.ext ?? ''));
  if (!type || !kind) throw new Error(`${name} is no picture, video or sound of a known type`);
  const reference = { kind, mime: type.mime, extension: type.ext, bytes };
  return kind === 'image' ? { ...reference, aspect: measureAspect(bytes, name) } : reference;
}

export function toDataUrl({ mime, bytes }: Reference): string {
  return `data:${mime};base64,${bytes.toString('base64')}`;
}

/** The same content is kept once. */
export async function storeAsset(folder: string, { bytes, extension }: Reference): Promise<string> {
  const path = join(folder, `${hash('sha256', bytes).slice(0, 16)}.${extension}`);
  await WriteFile(path, bytes);
  return path;
}

export async function listPictures(folder: string): Promise<{ path: string; createdAt: number }[]> {
  await mkdir(folder, { recursive: true });
  const paths = (await readdir(folder))
    .filter((name) => EXTENSIONS.image.some((extension) => name.endsWith(`.${extension}`)))
    .map((name) => join(folder, name));
  return Promise.all(paths.map(async (path) => ({ path, createdAt: (await stat(path)).mtimeMs })));
}

/** `stem` is the path without an extension. Nothing stays of a result that is too large or of another kind. */
export async function storeResult(stem: string, kind: MediaKind, content: ResultContent): Promise<MediaResult> {
  const limit = MAX_RESULT_BYTES[kind];
  const tooLarge = new Error(translate('settings.media.failures.resultTooLarge', { size: limit / MEGABYTE }));
  if (content.length > limit) throw tooLarge;

  async function* readLimited() {
    let length = 0;
    for await (const chunk of content.chunks) {
      length += chunk.length;
      if (length > limit) throw tooLarge;
      yield chunk;
    }
  }

  const draft = `${stem}.part`;
  await mkdir(dirname(stem), { recursive: true });
  try {
    await pipeline(readLimited, createWriteStream(draft, { flush: true }));
    const type = await fileTypeFromFile(draft);
    if (!type || !EXTENSIONS[kind].includes(type.ext)) {
      throw new Error(translate(`settings.media.failures.${kind === 'image' ? 'noImage' : 'noVideo'}`));
    }
    await rename(draft, `${stem}.${type.ext}`);
    return { path: `${stem}.${type.ext}`, mime: type.mime };
  } finally {
    await rm(draft, { force: true });
  }
}

function measureAspect(bytes: Buffer, name: string): number {
  try {
    const { width, height, orientation = 1 } = imageSize(bytes);
    if (!(width > 0 && height > 0)) throw new Error('It has no size');
    // A camera that was held upright stores the picture on its side.
    return orientation >= 5 ? height / width : width / height;
  } catch (error) {
    throw new Error(`${name} is a damaged picture`, { cause: error });
  }
}
