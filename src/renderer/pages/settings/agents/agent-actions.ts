import { useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { refreshAgents } from '../../../state/assistants/agent-sync.ts';
import type { AgentFailure } from './agent-status.ts';

/** Nothing for an agent that passed or was not tested. */
type AgentTest = 'running' | AgentFailure | undefined;

export type AgentTests = ReturnType<typeof useAgentTests>;

/** Wraps every request that changes an agent. */
export function withAgentRefresh<Answer>(request: Promise<Answer>): Promise<Answer> {
  return request.finally(refreshAgents);
}

/** The connection tests made on this visit of the page, by agent id. */
export function useAgentTests() {
  const [states, setStates] = useState<Record<string, AgentTest>>({});

  async function run({ id, name, enabled }: ManagedAgent): Promise<void> {
    if (!enabled) return;
    const note = (state: AgentTest) => setStates((others) => ({ ...others, [id]: state }));
    note('running');
    try {
      const outcome = await withAgentRefresh(ipcBridge.acpConversation.checkManagedAgentHealthById.invoke({ id }));
      note(outcome.success ? undefined : outcome);
      if (outcome.success) toast.success(i18n.t('settings.agentManagement.testConnectionOnline', { name }));
    } catch (error) {
      note(undefined);
      toastFailure('common.failed')(error);
    }
  }

  function forgetOutcomes(): void {
    setStates((all) => Object.fromEntries(Object.entries(all).filter(([, state]) => state === 'running')));
  }

  return { states, run, forgetOutcomes };
}
