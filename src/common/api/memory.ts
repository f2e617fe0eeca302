/*
 * Builds the calls that read, search and change the stored memories and their on/off setting, with
 * an event that tells of changes. Calls on one entry take their route from `byId`; the rest use
 * fixed routes below the same root.
 */
import { httpDelete, httpGet, httpPost, httpPut } from '../backend-client/descriptors.ts';
import { formQuery, path } from '../backend-client/path.ts';
import { MAX_RECALLED_MEMORIES, type MemoryDraft, type MemoryEntry } from '../records/memory.ts';
import { backendEvent } from './emitters.ts';

const byId = ({ id }: { id: string }) => path`/api/memory/${id}`;

/**
 * `search` turns a limit of 0 into none and clamps others: -5 becomes 1, and anything above
 * `MAX_RECALLED_MEMORIES` becomes that maximum. `archive` and `clear` differ only in the id on the
 * route.
 */
export const memory = {
  list: httpGet<MemoryEntry[], { include_archived?: boolean }>(
    ({ include_archived }) => `/api/memory${formQuery({ include_archived: include_archived || undefined })}`,
  ),
  /** By whichever window. */
  changed: backendEvent('memory.changed'),
  search: httpGet<MemoryEntry[], { q: string; limit?: number }>(
    ({ q, limit }) =>
      `/api/memory/search${formQuery({ q, limit: limit ? Math.min(Math.max(limit, 1), MAX_RECALLED_MEMORIES) : undefined })}`,
  ),
  create: httpPost<MemoryEntry, MemoryDraft>('/api/memory'),
  update: httpPut<MemoryEntry, MemoryEntry>(byId),
  archive: httpDelete<void, { id: string }>(byId),
  clear: httpDelete('/api/memory'),
  getSettings: httpGet<{ enabled: boolean }>('/api/memory/settings'),
  setEnabled: httpPut<void, { enabled: boolean }>('/api/memory/settings'),
};
