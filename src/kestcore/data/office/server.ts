import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server, type ServerResponse } from 'node:http';
import { basename, dirname } from 'node:path';
import type { OfficeDocumentType } from '../../../common/records/office.ts';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { isSameSecret } from '../../base/http/caller.ts';
import { runLimitedWorker } from '../../base/limited-worker.ts';
import { startPatience } from '../../base/waiting.ts';
import { readWhole } from '../files/content.ts';
import { watchFolder } from '../files/watch.ts';
import { loadPage } from './page/page.ts';
import type { PreparingOrder } from './preparing-worker.ts';

const PREPARING = new URL('./preparing-worker.ts', import.meta.url);
/** How many cells of each sheet are shown. */
const MAX_CELLS = 100_000;
/** These are shown while the rest of a large workbook is being prepared. */
const [FIRST_CELLS, LARGE_WORKBOOK_BYTES] = [4_000, 200_000];
const FIRST_VERSION = 'first';
/** At these the in-app browser offers to fit and zoom. */
const PRESENTATION_PORTS = [18791, 18888, 19000];
/** A program writes a document in many steps. */
const SETTLE_MS = 100;
const LONGEST_WAIT_MS = 25_000;
/** An open page asks without a pause. A window that was closed or reloaded sends no stop. */
const ABANDONED_MS = 120_000;

export type PreviewServer = Awaited<ReturnType<typeof startPreviewServer>>;

/**
 * Serves a page that draws the document, at a port of its own so that it shares no origin with the windows. The same
 * address with `after=VERSION` answers the document as soon as there is another version.
 */
export async function startPreviewServer(
  type: OfficeDocumentType,
  path: string,
  getLanguage: () => string | undefined,
  onStopped: () => void,
) {
  const page = await loadPage(type);
  const key = randomBytes(16).toString('hex');
  const waiting = new Set<() => void>();
  let version = 1;

  async function answer(after: string | undefined, response: ServerResponse): Promise<void> {
    patience.renew();
    response.setHeader('cache-control', 'no-store');
    if (after === undefined) return page.send(response);
    const left = new AbortController();
    response.once('close', () => left.abort());
    if (after === String(version)) await waitForChange(left.signal);
    if (after === String(version) || left.signal.aborted) return void response.writeHead(204).end();

    response.setHeader('etag', version).setHeader('content-type', 'application/octet-stream');
    try {
      const bytes = await readWhole(path);
      // Not when the file has changed: whoever looks at a later row would lose the place.
      const isFirst = type === 'excel' && after === '0' && bytes.length > LARGE_WORKBOOK_BYTES;
      const order: PreparingOrder = {
        type,
        bytes,
        maxCells: isFirst ? FIRST_CELLS : MAX_CELLS,
        language: getLanguage(),
      };
      const prepared = await runLimitedWorker(PREPARING, order, left.signal);
      if (isFirst) response.setHeader('etag', FIRST_VERSION);
      response.end(prepared);
    } catch (error) {
      const status = hasErrorCode(error, 'ENOENT') ? 404 : hasErrorCode(error, 'PAYLOAD_TOO_LARGE') ? 413 : 422;
      response.writeHead(status).end(errorMessage(error));
    }
  }

  function waitForChange(signal: AbortSignal): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, LONGEST_WAIT_MS).unref();
    signal.addEventListener('abort', () => resolve());
    waiting.add(resolve);
    return promise.finally(() => {
      clearTimeout(timer);
      waiting.delete(resolve);
    });
  }

  const server = createServer((request, response) => {
    // Every program and web page on this machine can reach the port.
    const query = new URLSearchParams(request.url?.split('?')[1]);
    if (!isSameSecret(query.get('key') ?? '', key)) return void response.writeHead(403).end();
    // In its sandbox the page has no origin.
    response.setHeader('access-control-allow-origin', '*').setHeader('access-control-expose-headers', 'etag');
    void answer(query.get('after') ?? undefined, response);
  });
  const port = await listen(server, type === 'ppt' ? PRESENTATION_PORTS : []);

  let settling: NodeJS.Timeout | undefined;
  const stopWatching = watchFolder(dirname(path), (names) => {
    if (names && !names.has(basename(path))) return;
    clearTimeout(settling);
    settling = setTimeout(() => {
      version += 1;
      for (const wake of waiting) wake();
    }, SETTLE_MS);
  });
  const patience = startPatience(ABANDONED_MS, stop);

  function stop(): void {
    if (!server.listening) return;
    patience.stop();
    clearTimeout(settling);
    stopWatching();
    server.close().closeAllConnections();
    for (const wake of waiting) wake();
    onStopped();
  }
  return { port, key, answer, stop };
}

async function listen(server: Server, preferredPorts: readonly number[]): Promise<number> {
  let cause: unknown;
  for (const port of [...preferredPorts, 0]) {
    try {
      await once(server.listen(port, '127.0.0.1'), 'listening');
      const address = server.address();
      return typeof address === 'object' && address ? address.port : port;
    } catch (error) {
      cause = error;
    }
  }
  throw new ApiError('QUIREVO_START_FAILED', 'The preview found no port to listen at', { cause });
}
