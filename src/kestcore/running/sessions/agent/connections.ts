import { homedir } from 'node:os';
import { isDeepStrictEqual } from 'node:util';
import type { AgentLaunch } from '../../../base/acp/service.ts';
import { type AgentConnection, agentFailure, connectAgent } from '../../../base/acp/service.ts';
import { askDrive } from '../../../base/ask-drive.ts';
import { untilAborted } from '../../../base/waiting.ts';
import { KESTRIX_AGENT_ID } from '../../../data/agents/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { SessionContext } from '../context.ts';
import { idleLimitMs } from '../limits.ts';
import { holdAny } from './folder-trust.ts';
import { usesKestrix } from './kestrix.ts';
import { isOfRepository } from './of-repository.ts';
import { rehearseSession } from './rehearsal.ts';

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
  settings,
}: Pick<SessionContext, 'agents' | 'components' | 'doors' | 'registry' | 'settings'>) {
  let engine: (AgentProcess & { launch: AgentLaunch }) | undefined;
  let preparation: { end(): Promise<void>; timer: NodeJS.Timeout } | undefined;

  function spawn(
    launch: AgentLaunch | Promise<AgentLaunch>,
    cwd: string,
    owner: { conversation_id: string; agent_type: string },
  ): AgentProcess {
    const start = new AbortController();
    // An adapter that is still being fetched holds up nobody who has given up the start.
    const providing = Promise.resolve(launch).then(components.provideAdapter);
    const connecting = untilAborted(providing, start.signal).then((provided) =>
      connectAgent(provided, { cwd, signal: start.signal, onSpawn: (group) => registry.track(group, owner) }),
    );
    return { connecting, start, leaseCount: 0 };
  }

  function startAgent(launchable: LaunchableConversation, startFolder: string): AgentProcess {
    const { conversation, launch, workspace } = launchable;
    const agentLaunch = doors.warden.adaptLaunch(launchable, () =>
      requireLaunch(launch.agentId, conversation.extra.agent_name),
    );
    // Whether to trust a folder of the user's is the user's decision.
    return spawn(
      conversation.extra.is_temporary_workspace ? trusting(agentLaunch, workspace) : agentLaunch,
      startFolder,
      {
        conversation_id: conversation.id,
        agent_type: conversation.type,
      },
    );
  }

  function requireLaunch(agentId: string, name = agentId): AgentLaunch {
    const result = agents.launchOf(agentId);
    switch (result.kind) {
      case 'ready':
        return result.launch;
      case 'missing':
        throw agentFailure('USER_AGENT_COMMAND_NOT_FOUND', `The command ${result.command} was not found`);
      case 'disabled':
        throw agentFailure('USER_AGENT_STARTUP_FAILED', 'The agent is switched off');
      case 'unknown':
        throw agentFailure(
          'USER_AGENT_NOT_INSTALLED',
          `The agent "${name}" was deleted. Add one of the same name, and this conversation goes on`,
        );
    }
  }

  function forget(agentProcess: AgentProcess): void {
    if (engine === agentProcess) engine = undefined;
  }

  function shareEngine(conversationId = ''): AgentProcess {
    const current = agents.launchOf(KESTRIX_AGENT_ID);
    // An engine with former variables ends with the conversations that still use it.
    if (engine && (current.kind !== 'ready' || isDeepStrictEqual(current.launch, engine.launch))) return engine;
    const launch = requireLaunch(KESTRIX_AGENT_ID);
    // Not in a workspace, which could be deleted while other conversations still use the engine.
    const owner = { conversation_id: conversationId, agent_type: KESTRIX_AGENT_ID };
    const started = { ...spawn(launch, homedir(), owner), launch };
    const onGone = () => forget(started);
    started.connecting.then(({ lost }) => lost.addEventListener('abort', onGone), onGone);
    engine = started;
    return started;
  }

  /** Gives the function that leaves. The last one out ends the process. */
  function enter(agentProcess: AgentProcess): () => Promise<void> {
    agentProcess.leaseCount += 1;
    return async () => {
      agentProcess.leaseCount -= 1;
      if (agentProcess.leaseCount > 0) return;
      forget(agentProcess);
      agentProcess.start.abort();
      // A start that failed has ended its process, and told its failure to those who waited.
      const connection = await agentProcess.connecting.catch(() => undefined);
      await connection?.stop();
    };
  }

  /** Starts the engine while somebody still writes to it. It ends after a while when no message comes. */
  function prepareEngine(): void {
    // Here and below, the message itself will tell the person what is wrong.
    if (agents.launchOf(KESTRIX_AGENT_ID).kind !== 'ready') return;
    const former = engine;
    const current = shareEngine();
    const end = enter(current);
    void endPreparation();
    if (current !== former) current.connecting.then((connection) => rehearseSession(connection, doors)).catch(() => {});
    preparation = { end, timer: setTimeout(endPreparation, idleLimitMs(settings)) };
  }

  /** For a session that is about to be taken up again. False when that will get another process. */
  async function keepEngine(connection: AgentConnection): Promise<boolean> {
    const isOfEngine = async () => (await engine?.connecting.catch(() => undefined)) === connection;
    if (!(await isOfEngine())) return false;
    prepareEngine();
    return isOfEngine();
  }

  async function endPreparation(): Promise<void> {
    clearTimeout(preparation?.timer);
    const ended = preparation;
    preparation = undefined;
    await ended?.end();
  }

  async function lease(
    launchable: LaunchableConversation,
    startFolder: string,
    signal: AbortSignal,
  ): Promise<ConnectionLease> {
    const scope = { kind: 'conversation', id: launchable.conversation.id };
    if (launchable.launch.agentId === 'codex' && !(await components.checkManagedCodex(scope))) {
      throw agentFailure(
        'USER_AGENT_STARTUP_FAILED',
        'The Codex that comes with the application is missing or damaged',
      );
    }
    const isEngine = usesKestrix(launchable);
    const agentProcess = isEngine ? shareEngine(launchable.conversation.id) : startAgent(launchable, startFolder);
    const release = enter(agentProcess);
    if (isEngine) void endPreparation();

    try {
      const connection = await untilAborted(agentProcess.connecting, signal);
      const condemn = () => (agentProcess.leaseCount > 1 ? forget(agentProcess) : void connection.stop());
      return { connection, release, condemn };
    } catch (error) {
      await release();
      throw error;
    }
  }

  return { lease, prepareEngine, keepEngine, endPreparation };
}

/** Not where settings lie whose commands would run at once: the agent may have unpacked somebody's project. */
async function trusting(launch: AgentLaunch, workspace: string): Promise<AgentLaunch> {
  const { variable, taken } = launch.traits?.trust ?? {};
  if (!variable || !taken || (await askDrive(workspace, () => holdAny([workspace], taken)))) return launch;
  // Agents write one for many a bot or website.
  if (await isOfRepository(workspace, '.env')) return launch;
  return { ...launch, env: { [variable]: 'true', ...launch.env } };
}
