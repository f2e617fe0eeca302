import { randomUUID } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { copyFile, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { unescape as decodePath } from 'node:querystring';
import { fileURLToPath } from 'node:url';
import { showOpenDialog, showSaveDialog } from '../../../runtime/index.ts';
import { createUnderFreeName } from '../../base/files/free-name.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';

const DEFAULT_NAME = 'image.png';
const MAX_PREVIEW_BYTES = 40 * 1024 * 1024;
const PREVIEW_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
};

/** The picture as a data URL. */
export async function previewImage(source: string): Promise<string> {
  const path = toLocalPath(source);
  const type = PREVIEW_TYPES[extname(path).toLowerCase()];
  // Whatever keeps the file from being found, the answer is the same.
  const file = await stat(path).catch(() => undefined);
  if (!type || !file?.isFile() || file.size > MAX_PREVIEW_BYTES) throw new Error('Image unavailable');
  return `data:${type};base64,${await readFile(path, 'base64')}`;
}

/** Null when the person cancels. On a desktop that has no dialogs, it goes into the downloads folder. */
export async function saveMediaAs(source: string, name?: string): Promise<string | null> {
  const fileName = suggestFileName(source, name);
  const extension = extname(fileName).slice(1) || 'png';
  const choice = await showSaveDialog({
    defaultPath: join(getDownloadsFolder(), fileName),
    filters: [{ name: extension.toUpperCase(), extensions: [extension] }],
  });
  if (choice.kind === 'cancelled') return null;
  const [chosen] = choice.kind === 'chosen' ? choice.paths : [];
  const target = chosen ?? (await reserveDownload(fileName));
  const draft = `${target}.${randomUUID()}.tmp`;
  try {
    await writeFile(draft, await openSource(source), { flag: 'wx' });
    await rename(draft, target);
    return target;
  } catch (error) {
    await rm(draft, { force: true });
    if (!chosen) await rm(target);
    throw error;
  }
}

export async function saveManyMedia(sources: readonly string[]): Promise<string[] | null> {
  const choice = await showOpenDialog({ kind: 'folder', defaultPath: getDownloadsFolder() });
  if (choice.kind === 'cancelled') return null;
  const [folder = getDownloadsFolder()] = choice.kind === 'chosen' ? choice.paths : [];
  const saved: string[] = [];
  for (const source of sources) saved.push(await copyInto(folder, toLocalPath(source)));
  return saved;
}

export function copyToDownloads(path: string): Promise<string> {
  return copyInto(getDownloadsFolder(), path);
}

export function suggestFileName(source: string, name?: string): string {
  return (name || findOwnName(source)).replace(/[<>:"/\\|?*]/g, '_') || DEFAULT_NAME;
}

function findOwnName(source: string): string {
  if (/^https?:/i.test(source)) return decodePath(new URL(source).pathname.split('/').at(-1) ?? '');
  return source.startsWith('data:') ? DEFAULT_NAME : basename(toLocalPath(source));
}

async function openSource(source: string): Promise<Uint8Array | AsyncIterable<Uint8Array>> {
  if (/^https?:/i.test(source)) {
    const response = await fetch(source);
    if (!response.ok || !response.body) throw new Error(`Download failed (${response.status})`);
    return response.body;
  }
  if (!source.startsWith('data:')) return createReadStream(toLocalPath(source));
  const [head] = /^data:(image|video|audio)\/[^,]*;base64,/i.exec(source) ?? [];
  if (!head) throw new Error('Unsupported media data');
  return Buffer.from(source.slice(head.length), 'base64');
}

async function copyInto(folder: string, path: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  return createUnderFreeName(folder, basename(path), (target) => copyFile(path, target, constants.COPYFILE_EXCL));
}

async function reserveDownload(fileName: string): Promise<string> {
  await mkdir(getDownloadsFolder(), { recursive: true });
  return createUnderFreeName(getDownloadsFolder(), fileName, (path) => writeFile(path, '', { flag: 'wx' }));
}

function getDownloadsFolder(): string {
  return join(getPlatformFolder('home'), 'Downloads');
}

function toLocalPath(source: string): string {
  return source.startsWith('file:') ? fileURLToPath(source) : source;
}
