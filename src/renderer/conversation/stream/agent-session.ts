import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { mapAcpSlashCommands, type SlashCommandItem } from '../../composer/slash-commands.ts';
import { refreshRuntimeView } from '../../conversation-state/runtime-gate.ts';
import { createStore } from '../../utils/store.ts';
import { mergeUsage, type SessionUsage, toSessionUsage, unlessUnused } from '../usage/token-usage.ts';
import { onConversationFrame } from './follow-stream.ts';

interface AgentSessionState {
  /** False once the first attempt to start the agent has ended, whichever way. */
  isStarting: boolean;
  slashCommands: readonly SlashCommandItem[];
  /** The permission modes that the engine has announced. */
  modes: readonly string[];
  /** What the backend knew when the agent had started. */
  loadedUsage: SessionUsage;
  /** What the agent has reported since. */
  reportedUsage: SessionUsage;
}

export type AgentSession = ReturnType<typeof createAgentSession>;

/** What an open chat knows of its agent besides the turns. */
export function createAgentSession(conversation_id: string) {
  const state = createStore<AgentSessionState>({
    isStarting: true,
    slashCommands: [],
    modes: [],
    loadedUsage: {},
    reportedUsage: {},
  });
  const change = (fields: Partial<AgentSessionState>) => state.update((current) => ({ ...current, ...fields }));

  async function loadCommands(): Promise<void> {
    const commands = await ipcBridge.conversation.getSlashCommands.invoke({ conversation_id });
    if (commands.length > 0) change({ slashCommands: mapAcpSlashCommands(commands) });
  }

  async function loadUsage(): Promise<void> {
    const usage = await ipcBridge.conversation.getUsage.invoke({ conversation_id });
    if (usage) change({ loadedUsage: unlessUnused(toSessionUsage(usage)) });
  }

  async function warmUp(): Promise<void> {
    try {
      await ipcBridge.conversation.ensureRuntime.invoke({ conversation_id });
    } finally {
      change({ isStarting: false });
    }
    // Only a running agent can say whether it takes messages in mid-turn. The chat works without the other two.
    await Promise.allSettled([refreshRuntimeView(conversation_id), loadCommands(), loadUsage()]);
  }

  /** Starts the agent, again after a lost connection, and follows its reports until the result is called. */
  function follow(onStartFailed: (error: unknown) => void): () => void {
    let isFollowing = true;
    const start = () => void warmUp().catch((error: unknown) => isFollowing && onStartFailed(error));
    const stopReading = onConversationFrame(conversation_id, (frame) => {
      if (frame.type === 'available_commands') change({ slashCommands: mapAcpSlashCommands(frame.data.commands) });
      if (frame.type === 'config_changed' && frame.data.modes.length > 0) change({ modes: frame.data.modes });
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
