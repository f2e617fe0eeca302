import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { redactSecrets } from '../../../common/redact-error.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { toast } from '../../base/kit/index.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { getConversationOrNull } from '../../state/conversations/conversation-cache.ts';
import { createRuntimeGate } from '../../state/conversations/runtime-gate.ts';
import { revalidateAcpConfigOptions } from '../agent-options/use-acp-config-options.ts';

export interface RestartTarget {
  conversation_id: string;
  team?: { team_id: string; slot_id: string };
}

/** `restart` tells the person how it went, and answers whether the agent runs anew. */
export function useRuntimeRestart({ conversation_id, team }: RestartTarget) {
  const { t } = useTranslation();
  const [restarting, setRestarting] = useState(false);
  // The confirmation can be clicked twice before it has faded.
  const isUnderWay = useRef(false);

  async function restart(): Promise<boolean> {
    if (isUnderWay.current) return false;
    isUnderWay.current = true;
    setRestarting(true);
    try {
      if (team) {
        await ipcBridge.team.restartAgentRuntime.invoke(team);
        await revalidateAcpConfigOptions(conversation_id);
      } else {
        await restartRuntime(conversation_id);
      }
      toast.success(t('agent.runtimeRestart.success'));
      return true;
    } catch (error) {
      const isBusy = hasErrorCode(error, 'TEAM_MEMBER_BUSY');
      toast.error(t(isBusy ? 'agent.runtimeRestart.processingTooltip' : 'agent.runtimeRestart.failed'));
      return false;
    } finally {
      isUnderWay.current = false;
      setRestarting(false);
    }
  }

  return { restart, restarting };
}

/** Ends the agent's process and starts it again. The composer stays closed meanwhile. */
async function restartRuntime(conversation_id: string): Promise<void> {
  const gate = createRuntimeGate(conversation_id);
  gate.markRestartStarted();
  try {
    const { runtime } = await ipcBridge.conversation.restartRuntime.invoke({ conversation_id });
    gate.markRestartSucceeded(runtime);
  } catch (error) {
    // When nothing can be read the gate opens, which is better than a composer that stays closed.
    const conversation = await getConversationOrNull(conversation_id).catch(() => null);
    const reason = redactSecrets(getErrorMessage(error)) || 'runtime restart failed';
    gate.markRestartFailed(conversation?.runtime ?? null, reason);
    throw error;
  }
  await revalidateAcpConfigOptions(conversation_id);
}
