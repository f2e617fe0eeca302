import { randomUUID } from 'node:crypto';
import { MAX_RECALLED_MEMORIES, type MemoryDraft, type MemoryEntry } from '../../../common/records/memory.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import type { SettingsService } from '../settings/service.ts';
import { createMemoryStore } from './store.ts';
import { listTellingWords, listWords, rankStanding } from './words.ts';

const ENABLED_SETTING = 'memory.enabled';
const ANY_TIME = Number.MAX_SAFE_INTEGER;
/** Leaves room for the wishes that hold whatever the task is about. */
const MAX_MATCHES_RECALLED = 3;

export type MemoryService = ReturnType<typeof createMemoryService>;

export function createMemoryService(
  database: Database,
  settings: Pick<SettingsService, 'getClientValue' | 'updateClient'>,
  onChange: () => void,
) {
  const store = createMemoryStore(database);

  function search(text: string, limit: number, savedUntil = ANY_TIME): MemoryEntry[] {
    const words = listTellingWords(text);
    return words.length > 0 ? store.match(words, savedUntil, limit) : [];
  }

  return {
    search,
    list: (includesArchived: boolean) => store.list(includesArchived, ANY_TIME),
    isEnabled: () => settings.getClientValue(ENABLED_SETTING) !== false,
    setEnabled: (isEnabled: boolean) => settings.updateClient({ [ENABLED_SETTING]: isEnabled }),

    create(draft: MemoryDraft): MemoryEntry {
      const entry = { id: randomUUID(), ...draft };
      store.insert(entry, listWords(entry.content));
      onChange();
      return entry;
    },

    update(entry: MemoryEntry): MemoryEntry {
      if (!store.update(entry, listWords(entry.content))) noSuchMemory();
      onChange();
      return entry;
    },

    archive(id: string): void {
      if (!store.archive(id)) noSuchMemory();
      onChange();
    },

    clear(): void {
      store.clear();
      onChange();
    },

    /** The few that bear on a task: those that share its words, then the person's standing wishes. */
    recall(task: string, savedUntil: number): MemoryEntry[] {
      const saved = store.list(false, savedUntil);
      // The first text that is taken apart takes a while, and most people have saved nothing.
      if (saved.length === 0) return [];
      const matches = search(task, MAX_MATCHES_RECALLED, savedUntil);
      const standing = rankStanding(saved).filter(({ id }) => !matches.some((one) => one.id === id));
      return [...matches, ...standing].slice(0, MAX_RECALLED_MEMORIES);
    },
  };
}

function noSuchMemory(): never {
  throw new ApiError('NOT_FOUND', 'There is no such memory');
}
