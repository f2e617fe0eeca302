import { join } from 'node:path';
import { type JsonStore, moveStoreFile, readStoreFile, whenStoresWritten, writeStoreFile } from './json-store.ts';
import { STORAGE_PATH } from './paths.ts';

/** One conversation's message list. Nothing of it is held in memory: every `get` reads the file afresh. */
export function buildMessageListStorage(conversationId: string, directory: string) {
  if (/[/\\]/.test(conversationId)) throw new Error(`Not a conversation id: ${conversationId}`);
  const historyDir = join(directory, STORAGE_PATH.history);
  const path = join(historyDir, `${conversationId}.txt`);
  return {
    async get(): Promise<unknown[]> {
      await whenStoresWritten(path);
      const messages = readStoreFile(path);
      return Array.isArray(messages) ? messages : [];
    },
    async set(messages: unknown[]): Promise<unknown[]> {
      await writeStoreFile(path, messages);
      return messages;
    },
    backup: () =>
      moveStoreFile(path, join(historyDir, STORAGE_PATH.historyBackup, `${conversationId}_${Date.now()}.txt`)),
  };
}

/** The base store, except that `get`, `set` and `backup` take a conversation id and act on that conversation's file. */
export function conversationHistoryProxy(base: JsonStore, directory: string) {
  return {
    ...base,
    get: async (conversationId: string) => buildMessageListStorage(conversationId, directory).get(),
    set: async (conversationId: string, messages: unknown[]) =>
      buildMessageListStorage(conversationId, directory).set(messages),
    backup: async (conversationId: string) => buildMessageListStorage(conversationId, directory).backup(),
  };
}
