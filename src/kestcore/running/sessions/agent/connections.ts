import { homedir } from 'node:os';
import type { AgentLaunch } from '../../../base/acp/service.ts';
import { type AgentConnection, agentFailure, connectAgent } from '../../../base/acp/service.ts';
import { untilAborted } from '../../../base/waiting.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { usesKestrix } from './kestrix.ts';

export interface ConnectionLease {
  connection: AgentConnection;
  /** The process ends with its last lease. Call it once. */
  release(): Promise<void>;
  /** For a process that does not obey: ends it, or, while others use it, lets nobody else join it. */
  condemn(): void;
}

interface AgentProcess {
  connecting: Promise<AgentConnection>;
  start: AbortController;
  leaseCount: number;
}

export type Connections = ReturnType<typeof createConnections>;

/** Gives each conversation a process of its own, except that one kestrix engine serves all of its conversations. */
export function createConnections({
  agents,
  components,
  doors,
  registry,
}: Pick<SessionContext, 'agents' | 'components' | 'doors' | 'registry'>) {
  let engine: AgentProcess | undefined;

  function spawn(launchable: LaunchableConversation, cwd: string): AgentProcess {
    const { conversation, launch } = launchable;
    const start = new AbortController();
    const agentLaunch = doors.warden.adaptLaunch(launchable, () => requireLaunch(launch.agentId));
    // Whether to trust a folder of the user's is the user's decision.
    const connecting = connectAgent(conversation.extra.is_temporary_workspace ? trusting(agentLaunch) : agentLaunch, {
      cwd,
      signal: start.signal,
      onSpawn: (group) => registry.track(group, { conversation_id: conversation.id, agent_type: conversation.type }),
    });
    return { connecting, start, leaseCount: 0 };
  }

  function requireLaunch(agentId: string): AgentLaunch {
    const result = agents.launchOf(agentId);
    switch (result.kind) {
      case 'ready':
        return result.launch;
      case 'missing':
        throw agentFailure('USER_AGENT_COMMAND_NOT_FOUND', `The command ${result.command} was not found`);
      case 'disabled':
        throw agentFailure('USER_AGENT_STARTUP_FAILED', 'The agent is switched off');
      case 'unknown':
        throw agentFailure('USER_AGENT_NOT_INSTALLED', 'The agent of this conversation no longer exists');
    }
  }

  function forget(agentProcess: AgentProcess): void {
    if (engine === agentProcess) engine = undefined;
  }

  function shareEngine(launchable: LaunchableConversation): AgentProcess {
    if (engine) return engine;
    // Not in a workspace, which could be deleted while other conversations still use the engine.
    const started = spawn(launchable, homedir());
    const onGone = () => forget(started);
    started.connecting.then(({ lost }) => lost.addEventListener('abort', onGone), onGone);
    engine = started;
    return started;
  }

  async function lease(launchable: LaunchableConversation, signal: AbortSignal): Promise<ConnectionLease> {
    const scope = { kind: 'conversation', id: launchable.conversation.id };
    if (launchable.launch.agentId === 'codex' && !(await components.checkManagedCodex(scope))) {
      throw agentFailure(
        'USER_AGENT_STARTUP_FAILED',
        'The Codex that comes with the application is missing or damaged',
      );
    }
    const agentProcess = usesKestrix(launchable) ? shareEngine(launchable) : spawn(launchable, launchable.workspace);
    agentProcess.leaseCount += 1;

    async function release(): Promise<void> {
      agentProcess.leaseCount -= 1;
      if (agentProcess.leaseCount > 0) return;
      forget(agentProcess);
      agentProcess.start.abort();
      // A start that failed has ended its process, and told its failure to those who waited.
      const connection = await agentProcess.connecting.catch(() => undefined);
      await connection?.stop();
    }

    try {
      const connection = await untilAborted(agentProcess.connecting, signal);
      const condemn = () => (agentProcess.leaseCount > 1 ? forget(agentProcess) : void connection.stop());
      return { connection, release, condemn };
    } catch (error) {
      await release();
      throw error;
    }
  }

  return { lease };
}

function trusting(launch: AgentLaunch): AgentLaunch {
  const variable = launch.traits?.trustVariable;
  return variable ? { ...launch, env: { [variable]: 'true', ...launch.env } } : launch;
}
