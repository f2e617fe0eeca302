import type { ConfigOptionList } from '../../../common/records/config-option.ts';
import type { SendMessageResult, SideQuestionAnswer } from '../../../common/records/conversation.ts';
import { CHECK_APPROVAL_METHOD } from '../../base/acp/kestrix-contract.ts';
import { AgentFailure, describeFailure, isAgentRefusal, needsSignIn } from '../../base/acp/service.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError, ConversationBusyError } from '../../base/errors.ts';
import type { Lifetime } from '../../base/start.ts';
import type { LiveSessions } from '../../data/conversations/service.ts';
import { forgetSession } from '../kestrix/service.ts';
import { createConnections } from './agent/connections.ts';
import { usesKestrix } from './agent/kestrix.ts';
import type { AgentSession } from './agent/session.ts';
import type { SessionContext } from './context.ts';
import { type Consent, createDoors, type Question } from './doors.ts';
import { forkConversation } from './fork.ts';
import { createLiveConversation, IDLE, type LiveConversation } from './live-conversation.ts';
import type { Reply } from './requests/open-request.ts';
import { consentRequest } from './requests/permission.ts';
import { askOnTheSide } from './side-question.ts';
import { createSessionStore } from './store.ts';
import { cutByEnd } from './turn/outcome.ts';
import { markInterruptedTurns } from './turn/recovery.ts';
import {
  type Draft,
  resolveDraft,
  setUserMessageStatus,
  storeUserMessage,
  type UserMessage,
} from './turn/user-message.ts';
import { createUnusedAgents } from './unused-agents.ts';

export type { Consent, Question, TurnEnd, Work } from './doors.ts';
export type { Reply } from './requests/open-request.ts';
export { RETRYING } from './transcript/row-changes.ts';
export type { Outcome } from './turn/outcome.ts';
export type { Draft } from './turn/user-message.ts';

type SessionParts = Omit<SessionContext, 'store' | 'doors' | 'sendFrame'> &
  Pick<Lifetime, 'wasClosed'> & { database: Database; folders: { data: string } };

export type SessionService = ReturnType<typeof startSessionService>;

/** Everything that needs a conversation's agent. Methods that take an id throw NOT_FOUND for an unknown one. */
export function startSessionService(parts: SessionParts) {
  const { agents, conversations } = parts;
  const store = createSessionStore(parts.database);
  const doors = createDoors();
  const context: SessionContext = {
    ...parts,
    store,
    doors,
    sendFrame(frame) {
      parts.broadcast('message.stream', frame);
      void doors.frames.tell(frame);
    },
  };
  const connections = createConnections(context);
  const lives = new Map<string, LiveConversation>();
  const unusedAgents = createUnusedAgents(lives);
  const leaving = new Map<string, 'deleted' | 'archived'>();
  let isStopping = false;
  markInterruptedTurns(context);
  // A conversation that is at work keeps the server until its next turn.
  parts.mcp.onRemoved(() =>
    Promise.all([...lives.values()].map((live) => live.agent.stopIfOutdated(() => !live.getTurn()))),
  );

  /** For looking at what runs; starts nothing. */
  function peek(id: string): LiveConversation | undefined {
    conversations.assertExists(id);
    return lives.get(id);
  }

  /** For work that may start the agent. */
  function enter(id: string): LiveConversation {
    if (leaving.get(id) === 'deleted') throw new ConversationBusyError('beingDeleted');
    if (isStopping || leaving.has(id)) throw new ConversationBusyError('shuttingDown');
    const live = peek(id) ?? createLiveConversation(context, connections, id);
    lives.set(id, live);
    return live;
  }

  async function send(id: string, draft: Draft): Promise<SendMessageResult> {
    const taken = findTaken(id, draft.msg_id);
    if (taken) return taken;
    const message = await resolveDraft(context, id, draft);
    unusedAgents.noteUse(id);
    await lives.get(id)?.getHalting();
    // The message may have been sent again meanwhile.
    return findTaken(id, draft.msg_id) ?? enter(id).send(message);
  }

  /** The answer for a sender that has lost the first one. */
  function findTaken(id: string, messageId: string | undefined): SendMessageResult | undefined {
    const row = messageId === undefined ? undefined : context.messages.find(id, messageId);
    return row && { turn_id: row.backend_turn_id ?? '', runtime: runtimeOf(id), msg_id: row.id };
  }

  async function ensure(id: string): Promise<ConfigOptionList> {
    await lives.get(id)?.getHalting();
    const session = await asGateway(enter(id).agent.ensure());
    return { config_options: session.options.list() };
  }

  /** For a window that shows the conversation. */
  async function warmUp(id: string): Promise<ConfigOptionList> {
    const isStart = !peek(id)?.agent.getSession();
    const options = await ensure(id);
    // A member is needed as soon as its team is, and a team may have many.
    const isUnused = isStart && !lives.get(id)?.getTurn() && !conversations.find(id)?.extra.team_id;
    if (isUnused) unusedAgents.noteStart(id);
    else unusedAgents.noteLook(id);
    return options;
  }

  async function restart(id: string) {
    await enter(id).halt();
    await ensure(id);
    return { runtime: runtimeOf(id) };
  }

  /** The next message opens a new session at the agent, without the old one's approvals. The rows stay. */
  async function reset(id: string) {
    await enter(id).halt();
    forgetEngineSession(id);
    store.unbind(id);
    return { runtime: runtimeOf(id) };
  }

  /** Only kestrix tells what it would do unasked; other agents keep their approvals to themselves. */
  async function checkApproval(id: string, { action, command_type }: { action: string; command_type?: string }) {
    if (!usesKestrix(conversations.getLaunchable(id))) return { approved: false };
    const { id: sessionId, connection } = await asGateway(enter(id).agent.ensure());
    return asGateway(connection.agent.request(CHECK_APPROVAL_METHOD, { sessionId, action, command: command_type }));
  }

  async function setOption(id: string, optionId: string, value: string) {
    const live = enter(id);
    if (live.getHalting()) throw new ApiError('runtime_restarting', 'The agent is restarting');
    // A new start restores only the mode, the model and the thought level.
    unusedAgents.noteUse(id);
    const change = (session: AgentSession) =>
      live.optionChanges.change(session, optionId, value, live.getTurn() !== undefined);
    return asGateway(live.getTurn() ? live.agent.ensure().then(change) : live.agent.use(change));
  }

  function cancel(id: string, turnId: string | undefined) {
    const turn = peek(id)?.getTurn();
    if (turnId === undefined || turnId === turn?.id) turn?.cancel();
    return { runtime: runtimeOf(id) };
  }

  function cancelAll() {
    const turns = listTurns();
    void doors.generalStops.tell();
    for (const turn of turns) turn.cancel();
    return { count: turns.length };
  }

  function answer(id: string, requestId: string, reply: Reply): void {
    const request = peek(id)?.getTurn()?.requests.find(requestId);
    if (!request) throw new ApiError('NOT_FOUND', 'This request is no longer open');
    request.answer(reply);
  }

  /** Refuses a request, and tells the agent what to do instead. */
  async function correct(id: string, requestId: string, content: string): Promise<void> {
    const message = await resolveDraft(context, id, { content });
    const live = peek(id);
    const turn = live?.getTurn();
    answer(id, requestId, 'cancel');
    if (turn) await live?.correct(turn, message);
  }

  /** For a tool of the backend that needs the user's consent, whatever mode the agent is in. */
  async function askUser(id: string, question: Question, withdrawn: AbortSignal): Promise<Consent | false> {
    const requests = peek(id)?.getTurn()?.requests;
    return requests ? requests.ask(consentRequest(question), withdrawn) : false;
  }

  async function killTerminal(id: string, terminalId: string): Promise<void> {
    const terminal = peek(id)?.agent.getSession()?.terminals.find(terminalId);
    if (!terminal) throw new ApiError('NOT_FOUND', 'There is no such terminal');
    await terminal.kill();
  }

  async function askSideQuestion(id: string, question: string, signal: AbortSignal): Promise<SideQuestionAnswer> {
    const launchable = conversations.getLaunchable(id);
    if (question.trim() === '') return { status: 'invalid' };
    if (usesKestrix(launchable)) return { status: 'unsupported' };
    const { agent, getTurn } = enter(id);
    unusedAgents.noteUse(id);
    const askIn = (session: AgentSession) => askOnTheSide(session, { question, signal });
    const ask = () => (getTurn() ? agent.ensure().then(askIn) : agent.use(askIn));
    return asGateway(doors.warden.supervise({ launchable }, ask));
  }

  /** The engine keeps its own copy of what was said. */
  function forgetEngineSession(id: string): void {
    const binding = store.findBinding(id);
    if (!binding || !usesKestrix(conversations.getLaunchable(id))) return;
    try {
      forgetSession(parts.folders.data, binding.sessionId);
    } catch (error) {
      console.warn('[sessions] The engine kept a deleted conversation:', error);
    }
  }

  const runtimeOf = (id: string) => lives.get(id)?.describe() ?? IDLE;
  const listTurns = () => [...lives.values()].flatMap((live) => live.getTurn() ?? []);

  const forConversations: LiveSessions = {
    describe(id) {
      const { fork_capability, prompt_capability } = agents.lastReportOf(
        conversations.getLaunchable(id).launch.agentId,
      );
      return { runtime: runtimeOf(id), fork_capability, prompt_capability };
    },
    async release(id, reason) {
      leaving.set(id, reason);
      await lives.get(id)?.halt();
      if (reason === 'deleted') forgetEngineSession(id);
      lives.delete(id);
      leaving.delete(id);
    },
    modelChanged(id) {
      const live = lives.get(id);
      const warn = (error: unknown) => console.warn('[sessions] The new model takes effect at the next turn:', error);
      // A session that is still starting has read the former model.
      live?.agent
        .awaitSession()
        .then((session) => session && live.optionChanges.followModel(session))
        .catch(warn);
    },
  };

  async function stop(): Promise<void> {
    isStopping = true;
    const halts = lives.entries().map(([id, live]) => live.halt(cutByEnd(conversations.find(id), parts.wasClosed())));
    await Promise.all([...halts, connections.endPreparation()]);
  }

  return {
    ...forConversations,
    send,
    onTurnEnded: doors.turnEnds.add,
    onFrame: doors.frames.add,
    onRequest: doors.requests.add,
    /** Gets the id of the conversation, whose agent has idled out, crashed or been stopped. */
    onAgentStopped: doors.agentStops.add,
    /** The user is stopping every turn, and wants none to follow by itself. */
    onCancelAll: doors.generalStops.add,
    addContributor: doors.addContributor,
    setWarden: doors.setWarden,
    prepareEngine(): void {
      if (!isStopping) connections.prepareEngine();
    },
    ensure,
    warmUp,
    restart,
    reset,
    checkApproval,
    setOption,
    cancel,
    cancelAll,
    answer,
    correct,
    askUser,
    killTerminal,
    askSideQuestion,
    stop,
    fork: (id: string, messageId: string) => asGateway(forkConversation(context, enter(id), id, messageId)),
    /** Ends the turn and the agent. The next message starts it again. */
    park: async (id: string) => lives.get(id)?.halt(),
    /** For a driver with a queue of its own: shows the user's message while it waits. See `hasOwnRows`. */
    showWaiting: (conversationId: string, message: Pick<UserMessage, 'id' | 'text' | 'paths'>) =>
      storeUserMessage(
        context,
        { conversationId, status: 'pending' },
        { ...message, origin: 'user', mentions: [], skillNames: [] },
      ),
    showTaken(conversationId: string, messageId: string, turnId: string): void {
      context.messages.update(conversationId, messageId, { backend_turn_id: turnId });
      setUserMessageStatus(context, conversationId, messageId, 'finish');
    },
    /** The agent will never get it. */
    showDropped: (conversationId: string, messageId: string) =>
      setUserMessageStatus(context, conversationId, messageId, 'error'),
    renewLease(id: string): void {
      peek(id)?.agent.keepAlive();
      unusedAgents.noteLook(id);
    },
    /** Whether the user has mentioned the second conversation in the first, or it has written to the first. */
    isPeer: store.isPeer,
    userSpokeAtMs: (id: string) => lives.get(id)?.getUserSpokeAtMs() ?? 0,
    countActive: () => listTurns().length,
    listActive: () =>
      [...lives].flatMap(([conversation_id, live]) =>
        live.getTurn() ? { conversation_id, runtime: live.describe() } : [],
      ),
    listConfirmations: (id: string) => peek(id)?.getTurn()?.requests.list() ?? [],
    listCommands: (id: string) => peek(id)?.agent.getSession()?.getCommands() ?? [],
    getUsage(id: string) {
      conversations.assertExists(id);
      return store.findUsage(id) ?? null;
    },
  };
}

/** Tells an agent's failure to an HTTP caller; the error card's record goes along as the details. */
async function asGateway<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof AgentFailure || isAgentRefusal(error))) throw error;
    const failure = describeFailure(error);
    const { message, workspacePath } = failure;
    if (workspacePath !== undefined) {
      throw new ApiError('WORKSPACE_PATH_RUNTIME_UNAVAILABLE', message, { details: { workspace_path: workspacePath } });
    }
    const text = needsSignIn(failure) ? `Agent authentication failed: ${message}` : message;
    throw new ApiError('BAD_GATEWAY', text, { details: failure, cause: error });
  }
}
