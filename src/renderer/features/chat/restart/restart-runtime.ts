import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { redactSecrets } from '../../../../common/redact-error.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { createRuntimeGate } from '../../../state/conversations/runtime-gate.ts';
import { revalidateAcpConfigOptions } from '../../agent-options/use-acp-config-options.ts';

/** Ends the agent's process and starts it again. The composer stays closed meanwhile. */
export async function restartRuntime(conversation_id: string): Promise<void> {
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
