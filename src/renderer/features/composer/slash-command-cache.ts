/*
 * Remembers the commands last reported for a conversation in one map for the whole module; an
 * entry older than five minutes is deleted when it is asked for.
 */
import type { SlashCommandItem } from './slash-commands.ts';

const SLASH_COMMAND_CACHE_TTL_MS = 300_000;
const SLASH_COMMAND_CACHE_MAX_CONVERSATIONS = 50;

const cache = new Map<string, { commands: SlashCommandItem[]; timestamp: number }>();

export function getCachedSlashCommands(conversationId: string): SlashCommandItem[] | undefined {
  const entry = cache.get(conversationId);
  if (entry && Date.now() - entry.timestamp <= SLASH_COMMAND_CACHE_TTL_MS) return entry.commands;
  cache.delete(conversationId);
  return undefined;
}

export function cacheSlashCommands(conversationId: string, commands: SlashCommandItem[]): void {
  if (commands.length === 0) return;
  // A Map lists its keys by first insertion; storing a present key again doesn't move it.
  const [oldest] = cache.keys();
  if (oldest !== undefined && cache.size >= SLASH_COMMAND_CACHE_MAX_CONVERSATIONS) cache.delete(oldest);
  cache.set(conversationId, { commands, timestamp: Date.now() });
}
