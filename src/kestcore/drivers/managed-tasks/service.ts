/*
 * Puts Codex turns under a budget held by the gateway and leaves other agents as they are. The
 * session service calls the warden's functions: adaptLaunch points Codex at the gateway, and
 * supervise opens a budget, runs the work and closes the budget again. Meanwhile noteOperation
 * collects completed tool calls in the shared turns map. When the receipt names a pausing refusal,
 * endTurn turns these and the turn's deliverables into a checkpoint from which the task can be
 * resumed.
 */
import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import {
  ACCOUNTS_FOLDER,
  PAUSING_REFUSALS,
  type TaskReceipt,
  type TaskRequest,
} from '../../../common/managed-account.ts';
import { isManagedProviderId } from '../../../common/records/model.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { AgentLaunch } from '../../base/acp/service.ts';
import type { BackendOptions } from '../../base/process/options.ts';
import { createToolServer } from '../../base/tool-server/service.ts';
import { CODEX_AGENT_ID } from '../../data/agents/service.ts';
import type { ArtifactService } from '../../data/artifacts/service.ts';
import type { LaunchableConversation } from '../../data/conversations/service.ts';
import type { ProviderService } from '../../data/providers/service.ts';
import type { SessionService, Work } from '../../running/sessions/service.ts';
import type { Checkpoints } from './checkpoints.ts';
import { isUnknownModelWarning, launchOnGateway } from './codex.ts';
import { connectGateway, managedFailure } from './gateway.ts';

export interface TaskParts {
  options: BackendOptions;
  artifacts: Pick<ArtifactService, 'list' | 'deliver'>;
  providers: Pick<ProviderService, 'list'>;
  sessions: Pick<SessionService, 'send' | 'setWarden' | 'addContributor' | 'onFrame' | 'askUser'>;
  getPort(): number;
}

// Generating asks with its quote, so no tool needs the agent's own question before it.
const MEDIA_TOOLS = ['orvel_media_models', 'orvel_media_quote', 'orvel_media_generate', 'orvel_media_status'];

/** Runs Codex on the account's models, each turn within a budget that the gateway holds. */
export function superviseTasks(parts: TaskParts, checkpoints: Checkpoints) {
  const { options, sessions } = parts;
  const gateway = options.account?.gateway;
  const callGateway = connectGateway(gateway);
  /** The running turn of each conversation, with the tool calls that it has completed. */
  const turns = new Map<string, { id: string; operations: Set<string> }>();
  // A backend that crashed has left its budgets open.
  const swept = gateway && callGateway('DELETE', '/tasks').catch(warnOfRelease);

  /** Left to itself, Codex offers its maker's models and not the account's. */
  function listModels({ launch }: LaunchableConversation) {
    // Undefined leaves other agents' models alone; Codex gets a list, even when it is empty.
    if (launch.agentId !== CODEX_AGENT_ID) return undefined;
    const managed = parts.providers.list().filter(({ id }) => isManagedProviderId(id));
    return managed.flatMap(({ name, models }) => models.map((value) => ({ value, name })));
  }

  /** Drivers make conversations without naming a model. */
  function modelOf(launchable: LaunchableConversation): string {
    const { conversation, launch } = launchable;
    const offered = listModels(launchable)?.map(({ value }) => value) ?? [];
    // The launch's model counts only if the account offers it. With a and b offered, a launch
    // model c and no model in the conversation, the result is a. The conversation's own model is
    // taken without that check.
    const model = offered.find((name) => name === launch.model) ?? conversation.model?.model ?? offered[0];
    if (model === undefined) throw managedFailure('model_unavailable');
    return model;
  }

  function adaptLaunch(launchable: LaunchableConversation, getLaunch: () => AgentLaunch): AgentLaunch {
    if (launchable.launch.agentId !== CODEX_AGENT_ID) return getLaunch();
    if (!options.codex) throw managedFailure('ORVEL_CODEX_BUNDLE_UNAVAILABLE');
    if (!gateway) throw managedFailure('account_session_expired');
    // The home is named after the last part of the data folder, so a data folder ending in "a1"
    // keeps its Codex sessions in an "a1" of its own.
    return launchOnGateway(getLaunch(), {
      gateway,
      conversationId: launchable.conversation.id,
      model: modelOf(launchable),
      home: join(options.codex.dataRoot, ACCOUNTS_FOLDER, basename(options.folders.data)),
    });
  }

  async function supervise<Result>({ launchable, turnId }: Work, run: () => Promise<Result>): Promise<Result> {
    if (launchable.launch.agentId !== CODEX_AGENT_ID) return run();
    const conversationId = launchable.conversation.id;
    // Work without a turn still needs a budget, so it gets a random id, but it has no entry in
    // turns and leaves no checkpoint.
    const id = turnId ?? randomUUID();
    const task: TaskRequest = { id, conversationId, model: modelOf(launchable), workspace: launchable.workspace };
    // The sweep deletes open budgets, so it must be over before a new one is opened. A failed
    // sweep is only warned of and does not stop the turn.
    await swept;
    await callGateway('POST', '/tasks', task);
    // Only now has the gateway accepted the task. Had it refused, the old checkpoint would still
    // be there to resume from.
    if (turnId) {
      checkpoints.remove(conversationId);
      turns.set(conversationId, { id, operations: new Set() });
    }

    // A failure is held back as a value, so that the budget is released whether the run succeeds
    // or not.
    const [result] = await Promise.allSettled([run()]);
    const receipt = await callGateway<TaskReceipt>('DELETE', `/tasks/${id}`).catch(warnOfRelease);
    // Comes before the throws below, since a refused turn is the very one that needs its
    // checkpoint saved. The refusal then takes precedence over the run's own result or error.
    if (turnId) endTurn(conversationId, turnId, receipt);
    // The agent tells of a refusal in its own words, if at all.
    if (receipt?.refusal) throw managedFailure(receipt.refusal);
    if (result.status === 'rejected') throw result.reason;
    return result.value;
  }

  function endTurn(conversationId: string, turnId: string, receipt: TaskReceipt | undefined): void {
    // Copied before the entry is deleted, which has to happen even when there is no receipt.
    const completed_operations = [...(turns.get(conversationId)?.operations ?? [])];
    turns.delete(conversationId);
    if (!receipt) return;
    const { refusal = '', ...used } = receipt;
    // Other refusals, and turns without one, end for good and leave no checkpoint.
    if (!PAUSING_REFUSALS.includes(refusal)) return;
    // One version made in this turn is enough, so an older deliverable that was revised now counts
    // as well.
    const delivered = parts.artifacts
      .list(conversationId)
      .filter((each) => each.kind === 'deliverable' && each.payload.versions.some((v) => v.source_run_id === turnId));
    checkpoints.save(conversationId, {
      ...used,
      id: turnId,
      status: 'paused_continuable',
      completed_operations,
      deliverable_ids: delivered.map(({ id }) => id),
      next_stage: 'continue_from_receipts',
      pause_reason: refusal,
    });
  }

  function noteOperation(frame: ResponseStreamEvent): void {
    if (frame.type !== 'acp_tool_call' || frame.data.update.status !== 'completed') return;
    // The Set counts a call once, however often it is reported as completed. Frames of a
    // conversation without a running turn are ignored.
    turns.get(frame.conversation_id)?.operations.add(frame.data.update.tool_call_id);
  }

  const tools = createToolServer({
    id: 'managed-media',
    name: 'orvel-media',
    path: '/mcp/managed-media',
    getPort: parts.getPort,
    // The turn's id is read when the server is opened. Outside a turn it is undefined, and
    // callStudio then refuses each call.
    open: async (conversationId) =>
      (await import('./media-tools.ts')).createMediaTools(parts, callGateway, {
        conversationId,
        turnId: turns.get(conversationId)?.id,
      }),
  });

  sessions.setWarden({ adaptLaunch, listModels, isAside: isUnknownModelWarning, supervise });
  // Both calls return a function that undoes them, and stop runs these.
  const stops = [
    sessions.onFrame(noteOperation),
    sessions.addContributor(({ id }) => ({ ownTools: { server: tools.grant(id), names: MEDIA_TOOLS } })),
  ];
  return {
    routes: tools.routes,
    stop() {
      for (const stop of stops) stop();
    },
  };
}

/** The gateway releases what is left when it closes. */
function warnOfRelease(error: unknown): undefined {
  console.warn('[tasks] A budget could not be released:', error);
}
