import { createStore, useStore } from '../../base/react/store.ts';

export type UploadSource = 'sendbox' | 'workspace';

export interface UploadItem {
  id: number;
  name: string;
  size: number;
  percent: number;
  source: UploadSource;
  conversationId?: string;
}

interface Upload extends UploadItem {
  controller: AbortController;
}

/** A null conversation stands for "none", as on the home page. */
interface UploadFilter {
  source?: UploadSource;
  conversationId?: string | null;
  exceptConversationId?: string | null;
}

const uploads = createStore<readonly Upload[]>([]);
let nextId = 0;

/** The upload is listed until `finish`, also after its signal has fired. */
export function registerUpload(description: Omit<UploadItem, 'id' | 'percent'>) {
  const id = nextId++;
  const controller = new AbortController();
  uploads.update((all) => [...all, { ...description, id, percent: 0, controller }]);
  return {
    signal: controller.signal,
    onProgress: (percent: number) =>
      uploads.update((all) => all.map((upload) => (upload.id === id ? { ...upload, percent } : upload))),
    finish: () => uploads.update((all) => all.filter((upload) => upload.id !== id)),
  };
}

export function abortUpload(id: number): void {
  for (const upload of uploads.get()) if (upload.id === id) upload.controller.abort();
}

export function abortUploads(filter: UploadFilter): void {
  for (const upload of uploads.get()) if (isOf(upload, filter)) upload.controller.abort();
}

function isOf(upload: UploadItem, { source, conversationId, exceptConversationId }: UploadFilter): boolean {
  const owner = upload.conversationId ?? null;
  const isOfSource = source === undefined || upload.source === source;
  const isOfConversation = conversationId === undefined || owner === conversationId;
  return isOfSource && isOfConversation && owner !== exceptConversationId;
}

export function useUploadItems(source: UploadSource, conversationId: string | null): UploadItem[] {
  return useStore(uploads).filter((upload) => isOf(upload, { source, conversationId }));
}

/** Does not re-render with the progress. */
export function useIsUploading(source: UploadSource, conversationId: string | null): boolean {
  return useStore(uploads, (all) => all.some((upload) => isOf(upload, { source, conversationId })));
}

/** Larger files weigh more. */
export function getOverallPercent(items: readonly Pick<UploadItem, 'size' | 'percent'>[]): number {
  const total = items.reduce((sum, { size }) => sum + size, 0);
  return total > 0 ? Math.round(items.reduce((sum, { size, percent }) => sum + size * percent, 0) / total) : 0;
}
