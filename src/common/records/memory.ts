export const MEMORY_CATEGORIES = ['preference', 'rule', 'fact', 'feedback'] as const;
export const MAX_MEMORY_LENGTH = 2000;
/** The most that a search answers, and that a conversation is told. */
export const MAX_RECALLED_MEMORIES = 5;

export interface MemoryDraft {
  category: (typeof MEMORY_CATEGORIES)[number];
  content: string;
}

export interface MemoryEntry extends MemoryDraft {
  id: string;
}
