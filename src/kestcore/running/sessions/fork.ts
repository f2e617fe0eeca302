import type { ApiConversation } from '../../../common/records/conversation.ts';
import { capabilitiesOf, closeSession, duringStart, isAgentRefusal, isSessionLost } from '../../base/acp/service.ts';
import { ApiError } from '../../base/errors.ts';
import { engineSessionMeta, usesKestrix } from './agent/kestrix.ts';
import type { AgentSession } from './agent/session.ts';
import type { SessionContext } from './context.ts';
import type { LiveConversation } from './live-conversation.ts';

// Windows look for the upper-case words in the error's text.
const REFUSALS = {
  FORK_TURN_IN_FLIGHT: 'wait until the turn has ended',
  FORK_PARENT_UNBOUND: 'the agent has no session for this conversation yet',
  FORK_POINT_UNSUPPORTED: 'the agent cannot fork at this message',
  FORK_UNSUPPORTED: 'the agent cannot fork its sessions',
};

/** A new conversation with the rows up to a message, and a copy of the agent's session up to that message's turn. */
export async function forkConversation(
  {
    agents,
    artifacts,
    conversations,
    messages,
    providers,
    store,
  }: Pick<SessionContext, 'agents' | 'artifacts' | 'conversations' | 'messages' | 'providers' | 'store'>,
  live: LiveConversation,
  id: string,
  messageId: string,
): Promise<ApiConversation> {
  const { backend_turn_id: turnId, position } = messages.get(id, messageId);
  if (live.getTurn()) refuse('FORK_TURN_IN_FLIGHT');
  const binding = store.findBinding(id) ?? refuse('FORK_PARENT_UNBOUND');
  const launchable = conversations.getLaunchable(id);
  const copyId = await live.agent.use(copySession);
  if (copyId !== undefined && agents.traitsOf(launchable.launch.agentId).keepsClosedSessions) await endIfUnused();
  return conversations.fork(id, messageId, {
    copyMore,
    bind: (forkId) => copyId !== undefined && store.bind(forkId, { ...binding, sessionId: copyId }),
  });

  async function copySession(session: AgentSession): Promise<string | undefined> {
    if (live.getTurn()) refuse('FORK_TURN_IN_FLIGHT');
    if (!capabilitiesOf(session.connection).canFork) refuse('FORK_UNSUPPORTED');
    if (session.id !== binding.sessionId) refuse('FORK_PARENT_UNBOUND');

    // A session is copied by whole turns, and would hold the reply that the fork does not show. So it is told the rows.
    if (position === 'right') return undefined;

    // A tip may stand below, and belong to no turn.
    const isLastTurn = turnId === messages.latest(id, 'text')?.backend_turn_id;
    const throughTurnId = isLastTurn ? undefined : (turnId ?? refuse('FORK_POINT_UNSUPPORTED'));
    const needsCursor = throughTurnId !== undefined && !usesKestrix(launchable);
    const forking = session.connection.agent.request('session/fork', {
      sessionId: session.id,
      mcpServers: session.mcpServers,
      cursorId: needsCursor ? (store.findForkPoint(id, throughTurnId) ?? refuse('FORK_POINT_UNSUPPORTED')) : undefined,
      _meta: engineSessionMeta(providers, launchable, throughTurnId),
      ...session.folder,
    });
    const { sessionId } = await duringStart(forking, session.ended).catch((error: unknown) => {
      if (isAgentRefusal(error) && !isLastTurn && !isSessionLost(error, session.id)) refuse('FORK_POINT_UNSUPPORTED');
      throw error;
    });
    // The fork takes the copy up by itself when it is first used.
    await closeSession(session.connection, sessionId);
    return sessionId;
  }

  /**
   * Ends an idle agent: while it runs, the fork would have to begin a new session, which knows only how the chat ends.
   */
  async function endIfUnused(): Promise<void> {
    const isWorking = await live.agent.getSession()?.isWorking();
    if (!isWorking && !live.getTurn()) await live.agent.stop();
  }

  /** The files that were delivered up to the message; the copied replies speak of them. */
  function copyMore(forkId: string): Promise<void> {
    const endMs = messages.latest(forkId)?.created_at ?? 0;
    return artifacts.copyDelivered(id, forkId, ({ source_run_id: runId = '', created_at }) => {
      const wasCopied = messages.listTurn(forkId, runId).some((row) => row.position !== 'right');
      return wasCopied || (created_at <= endMs && messages.listTurn(id, runId).length === 0);
    });
  }
}

function refuse(reason: keyof typeof REFUSALS): never {
  throw new ApiError('CONFLICT', `${reason}: ${REFUSALS[reason]}`);
}
