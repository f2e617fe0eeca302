/*
 * Answers GET and HEAD requests with files from one folder. The address is first turned into a
 * file inside that folder, with the index page as fallback. The file's size and modification time
 * then give the tag that decides between a bare 304 and a full answer. A full answer is streamed
 * from disk or, for compressible kinds going out to the network, sent from bytes held in memory
 * until the file's tag changes.
 */
import { createReadStream, type Stats } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import { unescape as decodePath } from 'node:querystring';
import { pipeline } from 'node:stream';
import { promisify } from 'node:util';
import { hasErrorCode } from '../../../common/values.ts';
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

const INDEX_PATH = '/index.html';
const COMPRESSIBLE_FILE = /\.(html|m?js|css|json|webmanifest|wasm|svg|ttf)$/;

/** With `isForNetwork` text goes out compressed, and an address that names no file gets the page itself. */
export function createPageFiles(folder: string, { isForNetwork = false } = {}) {
  const root = resolve(folder);
  const compressed = new Map<string, { etag: string; bytes: Promise<Buffer> }>();

  async function locate(path: string): Promise<{ path: string; file: string; stats: Stats } | undefined> {
    // A malformed percent sequence does not throw in this decoder, unlike in `decodeURIComponent`.
    const file = join(root, decodePath(path));
    // `join` has resolved any `..` by now, so the prefix tells whether the path left the folder.
    // The separator matters: without it `/srv/page-old` would pass for `/srv/page`.
    const stats = file.startsWith(root + sep) ? await findFile(file) : undefined;
    if (stats?.isFile()) return { path, file, stats };
    // The second call ends here, as the index path meets neither condition. It returns its own
    // path, so a missing `/assets/` name that gets the page is answered with `no-cache` and not
    // kept for a year.
    return path === '/' || (isForNetwork && path !== INDEX_PATH) ? locate(INDEX_PATH) : undefined;
  }

  /** Once for each version of a file, so that nobody can keep the machine busy with it. */
  function compress(file: string, etag: string): Promise<Buffer> {
    const known = compressed.get(file);
    if (known?.etag === etag) return known.bytes;
    const bytes = Promise.all([readFile(file), import('node:zlib')]).then(([plain, { gzip }]) =>
      promisify(gzip)(plain),
    );
    // Stored before it is done, so that requests arriving meanwhile share one compression.
    compressed.set(file, { etag, bytes });
    // The caller still sees the failure, since `bytes` itself is returned; the entry goes, so that
    // the next request tries again.
    bytes.catch(() => compressed.delete(file));
    return bytes;
  }

  return async function servePageFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 'METHOD_NOT_ALLOWED');
    const found = await locate(path);
    if (!found) return refuse(response, 'NOT_FOUND');

    if (response.destroyed) return;
    const { file, stats } = found;
    // Weak, because the compressed and the plain form share it: 1200 bytes changed at
    // 1700000000000 give `W/"1200-1700000000000"`.
    const etag = `W/"${stats.size}-${stats.mtimeMs}"`;
    const caching = {
      etag,
      'cache-control': HASHED_FILE.test(found.path) ? 'max-age=31536000, immutable' : 'no-cache',
      ...(isForNetwork && { vary: 'accept-encoding' }),
    };
    if (request.headers['if-none-match'] === etag) return void response.writeHead(304, caching).end();

    const headers = {
      ...caching,
      'content-type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream',
      'x-content-type-options': 'nosniff',
    };
    if (isForNetwork && COMPRESSIBLE_FILE.test(file) && request.headers['accept-encoding']?.includes('gzip')) {
      const bytes = await compress(file, etag);
      if (response.destroyed) return;
      response.writeHead(200, { ...headers, 'content-encoding': 'gzip', 'content-length': bytes.length }).end(bytes);
      return;
    }
    response.writeHead(200, { ...headers, 'content-length': stats.size });
    // A failure on either side breaks the connection, which is how the page learns of it.
    pipeline(createReadStream(file), response, () => {});
  };
}

async function findFile(file: string): Promise<Stats | undefined> {
  try {
    return await stat(file);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ENAMETOOLONG', 'ERR_INVALID_ARG_VALUE')) return undefined;
    throw error;
  }
}
