import { randomUUID } from 'node:crypto';
import type { SlashCommand } from '../../../../common/records/agent.ts';
import type { StreamFrameBody } from '../../../../common/records/stream.ts';
import type { ContextUsage } from '../../../../common/records/usage.ts';
import type { AgentReport, SessionOptions } from '../../../base/acp/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { usesKestrix } from './kestrix.ts';

/** Keeps what a session tells about itself, in or between turns, and passes it on to the windows. */
export function createReports(
  { agents, conversations, store, sendFrame }: Pick<SessionContext, 'agents' | 'conversations' | 'store' | 'sendFrame'>,
  launchable: LaunchableConversation,
  getTurnId: () => string | undefined,
) {
  const { conversation, launch } = launchable;
  const isKestrix = usesKestrix(launchable);

  function send(body: StreamFrameBody): void {
    const envelope = { conversation_id: conversation.id, msg_id: randomUUID(), turn_id: getTurnId() };
    sendFrame({ ...envelope, created_at: Date.now(), ...body });
  }

  function started(report: AgentReport): void {
    agents.remember(launch.agentId, report);
    if (isKestrix) return;
    const { backend, agent_name } = conversation.extra;
    send({ type: 'agent_status', data: { status: 'session_active', backend, agent_name } });
  }

  function optionsChanged(options: SessionOptions): void {
    const config_options = options.list();
    agents.remember(launch.agentId, { config_options });
    const shown = {
      session_mode: options.ofCategory('mode')?.current_value,
      current_model_id: options.ofCategory('model')?.current_value,
    };
    conversations.patchExtra(conversation.id, Object.fromEntries(Object.entries(shown).filter(([, value]) => value)));
    send({ type: 'acp_config_option', data: { config_options } });
  }

  function commandsChanged(commands: SlashCommand[]): void {
    agents.remember(launch.agentId, { available_commands: commands });
    if (!isKestrix) send({ type: 'available_commands', data: { commands } });
  }

  /** Token counts alone are no usage: they are kept only beside a report of the context. */
  function usageChanged(changes: Partial<ContextUsage>): void {
    const { used, size = 0, ...rest } = { ...store.findUsage(conversation.id), ...changes };
    if (used === undefined) return;
    const usage = { used, size, ...rest };
    store.saveUsage(conversation.id, usage);
    // In a kestrix conversation the window keeps these from the counts in the "finish" frame.
    if (isKestrix) return;
    conversations.patchExtra(conversation.id, {
      last_token_usage: { total_tokens: used, cost: usage.cost, breakdown: usage._meta },
      last_context_limit: size,
    });
    send({ type: 'acp_context_usage', data: usage });
  }

  return { started, optionsChanged, commandsChanged, usageChanged };
}
