/*
 * Answers a request for a file of the built page. The path is turned into a file inside the
 * folder, its stats give the cache headers, and the content is streamed unless the browser already
 * has it. Unsuitable requests end in refuse, while unexpected file errors reject to the caller.
 */
import { createReadStream, type Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import { unescape as decodePath } from 'node:querystring';
import { pipeline } from 'node:stream';
import { hasErrorCode } from '../../common/values.ts';
import { refuse } from './refusal.ts';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
};

/** The build puts a hash of the content into these names, so the browser may keep them, compiled, for good. */
const HASHED_FILE = /^\/assets\/[^/]+-[\w-]{8}\.\w+$/;

export async function servePageFile(
  folder: string,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 'METHOD_NOT_ALLOWED');
  const root = resolve(folder);
  // Decoding comes before join, so that encoded dots are resolved as well. Unlike
  // decodeURIComponent, this decoder does not throw on a malformed escape.
  const file = join(root, path === '/' ? 'index.html' : decodePath(path));
  // The separator matters: with the root /app/page, the file /app/page-old/a.js would otherwise
  // pass as being inside.
  const stats = file.startsWith(root + sep) ? await findFile(file) : undefined;
  if (!stats?.isFile()) return refuse(response, 'NOT_FOUND');

  // Size and modification time stand for the content, so a check needs no reading of the file.
  const etag = `"${stats.size}-${stats.mtimeMs}"`;
  // With no-cache the browser may keep a copy but must ask before using it. A name like
  // /assets/index-a1B2c3D4.js is kept for a year without asking.
  const caching = { etag, 'cache-control': HASHED_FILE.test(path) ? 'max-age=31536000, immutable' : 'no-cache' };
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304, caching).end();
    return;
  }
  response.writeHead(200, {
    ...caching,
    'content-type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': stats.size,
    'x-content-type-options': 'nosniff',
  });
  // A failure on either side breaks the connection, which is how the window learns of it.
  pipeline(createReadStream(file), response, () => {});
}

async function findFile(file: string): Promise<Stats | undefined> {
  try {
    return await stat(file);
  } catch (error) {
    // These codes mean that the path names no file: it is missing, leads through a file as if that
    // were a folder, is too long, or holds a null byte.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ENAMETOOLONG', 'ERR_INVALID_ARG_VALUE')) return undefined;
    throw error;
  }
}
