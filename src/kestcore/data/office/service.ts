/*
 * Opens, shares and ends preview servers. Starts and stops run one after another in a queue and
 * find their preview by a key made from the request: the first start opens a server, later ones
 * add a user, and the last stop ends it. A server that stops, by itself or on request, removes its
 * entry from the shared map. Requests through the proxy find their server by its port.
 */
import type { FileRef } from '../../../common/records/file.ts';
import { OFFICE_PREVIEW_PROXY_PATHS, type OfficeDocumentType } from '../../../common/records/office.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { ApiError } from '../../base/errors.ts';
import type { BaseServices } from '../../base/start.ts';
import { statRegularFile } from '../files/content.ts';
import { explainFileFailure } from '../files/failures.ts';
import { type FileService, resolveInside } from '../files/service.ts';
import type { PreviewServer } from './server.ts';

const STATUS_EVENTS = {
  word: 'word-preview.status',
  excel: 'excel-preview.status',
  ppt: 'ppt-preview.status',
} as const;

interface DocumentRequest {
  file?: FileRef | null;
  file_path: string;
  workspace?: string | null;
}

export type OfficeService = ReturnType<typeof createOfficeService>;

/** One server for each office document that is being looked at, for as long as any view shows it. */
export function createOfficeService(
  files: FileService,
  getLanguage: () => string | undefined,
  { broadcast, onStop }: Pick<BaseServices, 'broadcast' | 'onStop'>,
) {
  const previews = new Map<string, { server: PreviewServer; users: number }>();
  // A retry sends its stop and its start together.
  const inTurn = createSerialQueue();
  // Each stop deletes its entry while the loop runs, which a Map permits.
  onStop(() => {
    for (const { server } of previews.values()) server.stop();
  });

  async function open(type: OfficeDocumentType, { file, file_path, workspace }: DocumentRequest, key: string) {
    const path = await (!file && workspace ? resolveInside(workspace, file_path) : files.resolve(file ?? file_path));
    // Checked before the status is broadcast, so a missing file fails without a starting state.
    await statRegularFile(path).catch((error: unknown) => Promise.reject(explainFileFailure(error)));
    broadcast(STATUS_EVENTS[type], { state: 'starting' });
    const { startPreviewServer } = await import('./server.ts');
    return { users: 0, server: await startPreviewServer(type, path, getLanguage, () => previews.delete(key)) };
  }

  return {
    start: (type: OfficeDocumentType, request: DocumentRequest) =>
      inTurn(async () => {
        const key = identify(type, request);
        // Opening takes a while. Outside the queue, two starts could both find no entry and open
        // two servers.
        const preview = previews.get(key) ?? (await open(type, request, key));
        previews.set(key, preview);
        // Counted only once the server is open, so a failed start leaves no user behind.
        preview.users += 1;
        return { url: `${OFFICE_PREVIEW_PROXY_PATHS[type]}/${preview.server.port}/?key=${preview.server.key}` };
      }),

    stop: (type: OfficeDocumentType, request: DocumentRequest) =>
      inTurn(async () => {
        const preview = previews.get(identify(type, request));
        // An abandoned preview has already removed its entry, and then there is nothing to stop.
        if (preview && --preview.users === 0) preview.server.stop();
      }),

    /** No other port of this machine can be reached through the proxy. */
    findServer(port: number): PreviewServer {
      const preview = [...previews.values()].find(({ server }) => server.port === port);
      if (!preview) throw new ApiError('FORBIDDEN', 'No preview is served at this port');
      return preview.server;
    },
  };
}

/** By the words of the request, since a stop names no workspace and the file may be gone. */
function identify(type: OfficeDocumentType, { file, file_path }: DocumentRequest): string {
  // A start for excel with the path a.xlsx gives the key ["excel","a.xlsx"], and its stop must
  // give the same.
  return JSON.stringify([type, file ?? file_path]);
}
