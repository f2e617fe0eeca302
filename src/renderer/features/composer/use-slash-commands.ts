/*
 * Loads a conversation's slash commands through the bridge once the runtime is ready, and stores
 * them in the shared cache. Until a result for this conversation is in state, the cached list is
 * returned, or an empty one.
 */
import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { cacheSlashCommands, getCachedSlashCommands } from './slash-command-cache.ts';
import { mapAcpSlashCommands, type SlashCommandItem } from './slash-commands.ts';

/**
 * One array for all empty results, so that its identity doesn't change from render to render.
 */
const NONE: SlashCommandItem[] = [];

/** The agent's commands. They are asked for once its runtime is up; until then the last known ones are offered. */
export function useSlashCommands(conversationId: string, isRuntimeReady: boolean): SlashCommandItem[] {
  const [loaded, setLoaded] = useState<{ conversationId: string; commands: SlashCommandItem[] }>();

  useEffect(() => {
    if (!isRuntimeReady) return;
    // The cleanup clears this, so a slow reply for the conversation just left can't replace the
    // newer one's commands.
    let isCurrent = true;
    void loadSlashCommands(conversationId).then((commands) => isCurrent && setLoaded({ conversationId, commands }));
    return () => {
      isCurrent = false;
    };
  }, [conversationId, isRuntimeReady]);

  // Right after a switch the state still holds the previous conversation's commands, hence the
  // comparison of ids.
  return loaded?.conversationId === conversationId ? loaded.commands : (getCachedSlashCommands(conversationId) ?? NONE);
}

async function loadSlashCommands(conversationId: string): Promise<SlashCommandItem[]> {
  try {
    const entries = await ipcBridge.conversation.getSlashCommands.invoke({ conversation_id: conversationId });
    const commands = Array.isArray(entries) ? mapAcpSlashCommands(entries) : NONE;
    cacheSlashCommands(conversationId, commands);
    return commands;
  } catch (error) {
    console.error('[useSlashCommands] Failed to load slash commands:', error);
    return NONE;
  }
}
