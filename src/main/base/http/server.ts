/*
 * Runs an HTTP server on loopback and hands each request to one asynchronous function. When that
 * function rejects, the error is logged and the client gets a 500, or a cut connection once
 * headers are out. Beside it stand helpers for making and comparing tokens and for reading a body
 * up to a limit.
 */
import { hash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { hasErrorCode } from '../../../common/values.ts';

type Answer = (request: IncomingMessage, response: ServerResponse) => Promise<unknown>;

/** A small server for this machine alone. It takes another port when the wished one is in use. */
export async function startLoopbackServer(logTag: string, answer: Answer, wishedPort = 0) {
  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.error(`${logTag} Failed to answer a request:`, error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });
  const listen = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening');
  await listen(wishedPort).catch((error: unknown) => {
    // `once` rejects on the server's `error` event, so a port in use arrives here; with port 0 the
    // system then picks a free one.
    if (!hasErrorCode(error, 'EADDRINUSE')) throw error;
    return listen(0);
  });
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port');

  return {
    port: address.port,
    origin: `http://127.0.0.1:${address.port}`,
    // `close` alone would wait for requests that are still being answered.
    stop: () => new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections()),
  };
}

export function createToken(): string {
  return randomBytes(32).toString('hex');
}

export function isSameToken(offered: string | undefined, expected: string): boolean {
  // `timingSafeEqual` throws on unequal lengths; the digests are 32 bytes each, however long the
  // offered text is.
  return timingSafeEqual(hash('sha256', offered ?? '', 'buffer'), hash('sha256', expected, 'buffer'));
}

/** Nothing when it is longer than the limit. */
export async function readBody(body: AsyncIterable<Uint8Array> | null, maxBytes: number): Promise<Buffer | undefined> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of body ?? []) {
    length += chunk.length;
    // A body of exactly `maxBytes` passes. Returning also ends the iterator.
    if (length > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
