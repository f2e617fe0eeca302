import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SelectChoice } from '../../../base/menus/select-option.ts';
import { createStore } from '../../../base/react/store.ts';
import { refreshRuntimeView } from '../../../state/conversations/runtime-gate.ts';
import { ensureConversationRuntime } from '../../agent-options/ensure-runtime.ts';
import { mapAcpSlashCommands, type SlashCommandItem } from '../../composer/slash-commands.ts';
import { mergeUsage, type SessionUsage, toSessionUsage, unlessUnused } from '../usage/token-usage.ts';
import { onConversationFrame } from './follow-stream.ts';

interface AgentFacts {
  /** How the last attempt to start the agent ended. */
  status: 'starting' | 'ready' | 'failed';
  /** The commands that the agent has announced since the chat was opened. */
  announcedCommands?: readonly SlashCommandItem[];
  /** The permission modes that the engine has announced. */
  modes: SelectChoice[];
  /** What the backend knew when the agent had started. */
  loadedUsage: SessionUsage;
  /** What the agent has reported since. */
  reportedUsage: SessionUsage;
}

export type AgentState = ReturnType<typeof createAgentState>;

/** What an open chat knows of its agent besides the turns. */
export function createAgentState(conversation_id: string, { skipWarmup = false } = {}) {
  const state = createStore<AgentFacts>({
    status: 'starting',
    modes: [],
    loadedUsage: {},
    reportedUsage: {},
  });
  const change = (fields: Partial<AgentFacts>) => state.update((current) => ({ ...current, ...fields }));

  async function loadUsage(): Promise<void> {
    const usage = await ipcBridge.conversation.getUsage.invoke({ conversation_id });
    if (usage) change({ loadedUsage: unlessUnused(toSessionUsage(usage)) });
  }

  async function warmUp(): Promise<void> {
    try {
      if (!skipWarmup) await ensureConversationRuntime(conversation_id);
    } catch (error) {
      change({ status: 'failed' });
      throw error;
    }
    change({ status: 'ready' });
    // Only a running agent can say whether it takes messages in mid-turn. The chat works without its usage.
    await Promise.allSettled([refreshRuntimeView(conversation_id), loadUsage()]);
  }

  /** Starts the agent, again after a lost connection, and follows its reports until the result is called. */
  function follow(onStartFailed: (error: unknown) => void): () => void {
    let isFollowing = true;
    const start = () => void warmUp().catch((error: unknown) => isFollowing && onStartFailed(error));
    const stopReading = onConversationFrame(conversation_id, (frame) => {
      if (frame.type === 'available_commands') change({ announcedCommands: mapAcpSlashCommands(frame.data.commands) });
      if (frame.type === 'config_changed' && frame.data.modes.length > 0) {
        change({ modes: frame.data.modes.map((value) => ({ value, label: humanizeModeValue(value) })) });
      }
      if (frame.type === 'acp_context_usage') {
        change({ reportedUsage: mergeUsage(state.get().reportedUsage, toSessionUsage(frame.data)) });
      }
    });
    const stopRestarting = ipcBridge.realtime.reconnected.on(() => {
      change({ reportedUsage: {} });
      start();
    });
    start();
    return () => {
      isFollowing = false;
      stopReading();
      stopRestarting();
    };
  }

  return { get: state.get, subscribe: state.subscribe, follow };
}

function humanizeModeValue(value: string): string {
  return value
    .split('_')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}
