import type { AgentConnectionTest } from '../../../common/records/agent.ts';
import { type AgentLaunch, describeFailure, type ProbeResult, sayAll } from '../../base/acp/service.ts';
import { ApiError } from '../../base/errors.ts';
import { failureCodeOf } from './describe.ts';
import { type AgentManagement, KESTRIX_AGENT_ID, type LaunchResult } from './service.ts';

export type ConnectionTester = ReturnType<typeof createConnectionTester>;

/** Finds out whether an agent works by really starting it. */
export function createConnectionTester(
  agents: AgentManagement,
  provideAdapter: (launch: AgentLaunch) => Promise<AgentLaunch>,
  probe: (launch: AgentLaunch, signal: AbortSignal) => Promise<ProbeResult>,
  hasUsableModel: () => boolean,
) {
  async function test(found: LaunchResult, signal: AbortSignal, id?: string): Promise<AgentConnectionTest> {
    if (found.kind === 'unknown') throw new ApiError('NOT_FOUND', 'There is no such agent');
    if (found.kind === 'disabled') return { success: false, code: 'disabled', error: 'The agent is switched off' };
    if (found.kind === 'missing') {
      const { command } = found;
      // Makers print the whole command line.
      const hint = command.includes(' -') ? '. Its arguments belong into the field for them' : '';
      const error = `The command ${command} was not found${hint}`;
      return { success: false, code: 'command_not_found', command, error };
    }
    const launch = await provideAdapter(found.launch).catch(describeFailure);
    if (!('args' in launch)) {
      // Not recorded: the agent itself is none the worse for it.
      return { success: false, code: 'bridge_missing', command: found.launch.adapter?.id, error: sayAll(launch) };
    }

    const startedAt = Date.now();
    const result = await probe(launch, signal);
    const latency = Date.now() - startedAt;
    if (result.kind === 'failed') {
      if (id) agents.recordFailure(id, result);
      return { success: false, latency, code: failureCodeOf(result), error: result.message };
    }
    if (id) {
      agents.remember(id, result.report);
      agents.recordSuccess(id);
    }
    if (id === KESTRIX_AGENT_ID && !hasUsableModel()) {
      return { success: false, latency, code: 'no_provider', error: 'No model provider is configured' };
    }
    return { success: true, latency };
  }

  return {
    testDraft: (draft: Parameters<AgentManagement['launchOfDraft']>[0], signal: AbortSignal) =>
      test(agents.launchOfDraft(draft), signal),

    /** Also updates the agent's status and what it offers. */
    async testListed(id: string, signal: AbortSignal): Promise<AgentConnectionTest> {
      const outcome = await test(agents.launchOf(id), signal, id);
      return { ...outcome, status: agents.find(id)?.status };
    },
  };
}
