import { errorMessage } from '../../../../common/values.ts';
import {
  agentFailure,
  closeSession,
  describeFailure,
  isAgentRefusal,
  isSessionLost,
  needsSignIn,
} from '../../../base/acp/service.ts';
import { type Patience, startPatience, untilAborted } from '../../../base/waiting.ts';
import type { SessionContext } from '../context.ts';
import { idleLimitMs } from '../limits.ts';
import type { Connections } from './connections.ts';
import { preferProviderFailure } from './kestrix.ts';
import { createStatusRow } from './reports.ts';
import { type AgentSession, type FindListener, startAgentSession } from './session.ts';

interface Run {
  starting: Promise<AgentSession>;
  start: AbortController;
  session?: AgentSession;
}

export type AgentLife = ReturnType<typeof createAgentLife>;

/** Whether a conversation's agent runs: one start at a time, a stop before the next start, and idling out. */
export function createAgentLife(
  context: SessionContext,
  connections: Connections,
  conversationId: string,
  { isBusy, findListener }: { isBusy(): boolean; findListener: FindListener },
) {
  let run: Run | undefined;
  let stopped: Promise<void> = Promise.resolve();
  let patience: Patience | undefined;
  /** The session that the agent resumes without a word and then doesn't know. */
  let lostId: string | undefined;

  function ensure(former?: AgentSession): Promise<AgentSession> {
    if (!run) {
      const start = new AbortController();
      run = { start, starting: open(start.signal, former) };
    }
    keepAlive();
    return run.starting;
  }

  async function open(signal: AbortSignal, former: AgentSession | undefined): Promise<AgentSession> {
    await stopped;
    try {
      signal.throwIfAborted();
      const session = await startNotingFailure(signal);
      if (run && !signal.aborted) {
        run.session = session;
        session.ended.addEventListener('abort', () => void (signal.aborted || stop()));
      }
      return session;
    } catch (error) {
      // Nobody has taken over what it has left running.
      const wasWorking = await former?.isWorking();
      if (former) await closeSession(former.connection, former.id);
      if (!signal.aborted) run = undefined;
      if (wasWorking) former?.reports.workEnded();
      throw error;
    }
  }

  async function startNotingFailure(signal: AbortSignal): Promise<AgentSession> {
    const launchable = context.conversations.getLaunchable(conversationId);
    const showStatus = createStatusRow(context, launchable);
    showStatus('connecting');
    try {
      const session = await startAgentSession(context, connections, launchable, { signal, findListener, lostId });
      showStatus('session_active');
      return session;
    } catch (error) {
      showStatus(signal.aborted ? 'disconnected' : 'error');
      const failure = describeFailure(error);
      if (!signal.aborted && failure.ownership !== 'kestui') {
        context.agents.recordFailure(launchable.launch.agentId, failure);
      }
      throw error;
    }
  }

  /** Resolves when the agent is gone, also when it was only starting. */
  function stop(): Promise<void> {
    patience?.stop();
    if (!run) return stopped;
    const { start, starting } = run;
    run = undefined;
    start.abort(agentFailure('USER_AGENT_DISCONNECTED', 'The agent was stopped while it started'));
    stopped = Promise.allSettled([starting])
      .then(([result]) => (result.status === 'fulfilled' ? endSession(result.value) : undefined))
      .catch((error: unknown) => console.error('[sessions] An agent could not be stopped:', error));
    void context.doors.agentStops.tell(conversationId);
    return stopped;
  }

  async function endSession(session: AgentSession): Promise<void> {
    const wasWorking = !session.isHandedOver() && (await session.isWorking());
    await session.close();
    if (wasWorking) session.reports.workEnded();
  }

  /**
   * Works with the agent's session. An adapter may outlive the program behind it, and then knows the session no more:
   * it is resumed, and the work done once more unless that could do something twice. Codex also says that it resumes a
   * session whose file is gone, as in a home that has moved. So the second time a new one begins.
   */
  async function use<Result>(
    work: (session: AgentSession) => Promise<Result>,
    { signal, mayRepeat = () => true }: { signal?: AbortSignal; mayRepeat?(): boolean } = {},
  ): Promise<Result> {
    for (let losses = 1; ; losses += 1) {
      const session = await (signal ? untilAborted(ensure(), signal) : ensure());
      try {
        return await work(session);
      } catch (error) {
        // Some agents read who is signed in only when they start, and would refuse for as long as somebody looks at them.
        // The engine gets its provider's key with each message.
        const failure = preferProviderFailure(error);
        if (isAgentRefusal(failure) && needsSignIn(describeFailure(failure)) && run?.session === session) void stop();
        if (!isSessionLost(error, session.id) || losses > 2) throw error;
        console.warn(`[sessions] The agent has lost session ${session.id}, so it is started anew`);
        if (losses === 2) lostId = session.id;
        if (run?.session === session) await stop();
        if (!mayRepeat()) throw agentFailure('USER_AGENT_SESSION_NOT_FOUND', errorMessage(error));
      }
    }
  }

  /**
   * Ends a session whose agent, MCP servers or folder are others by now, so that the next turn resumes it with those. One
   * that still runs something in the background is left to that turn.
   */
  async function stopIfOutdated(mayStop: () => boolean): Promise<void> {
    const session = run?.session;
    if (!(await session?.isOutdated()) || (await session?.isWorking())) return;
    if (run?.session === session && mayStop()) await stop();
  }

  /** The same right before a turn. What the session has left running in the engine goes on there. */
  async function renewIfOutdated(): Promise<void> {
    const session = run?.session;
    if (!session || !(await session.isOutdated())) return;
    const isKept = await connections.keepEngine(session.connection);
    if (run?.session !== session) return;
    if (isKept) session.handOver();
    const stopping = stop();
    // Begun at once, so that whatever ends the start also ends what was handed over.
    await (isKept ? ensure(session) : stopping);
  }

  function keepAlive(): void {
    patience?.stop();
    if (!run) return;
    patience = startPatience(idleLimitMs(context.settings), () => void endIfIdle());
  }

  async function endIfIdle(): Promise<void> {
    const ended = patience;
    const isWorking = await run?.session?.isWorking();
    // Somebody has come back meanwhile.
    if (patience !== ended) return;
    if (isBusy() || !run?.session || isWorking) keepAlive();
    else void stop();
  }

  /** Waits for a start that is under way, but begins none. Whoever began it is told of its failure. */
  const awaitSession = async () => run?.starting.catch(() => undefined);

  return {
    ensure: () => ensure(),
    use,
    stop,
    stopIfOutdated,
    renewIfOutdated,
    keepAlive,
    awaitSession,
    getSession: () => run?.session,
  };
}
