import { randomUUID } from 'node:crypto';
import { setImmediate as afterPendingWork } from 'node:timers/promises';
import type { PromptResponse } from '@agentclientprotocol/sdk/unstable';
import type { ConfigOption } from '../../../../common/records/config-option.ts';
import type { TipErrorInfo, TipsMessageContent } from '../../../../common/records/tip.ts';
import { agentFailure, describeFailure, withSignInHint } from '../../../base/acp/service.ts';
import { allowTime, type Patience, startPatience, untilAborted } from '../../../base/waiting.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import { preferProviderFailure, usesKestrix } from '../agent/kestrix.ts';
import type { AgentLife } from '../agent/life.ts';
import type { OptionChanges } from '../agent/option-changes.ts';
import type { AgentSession, TurnListener } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import { silenceLimitMs } from '../limits.ts';
import { createTurnListener } from './listener.ts';
import {
  COMMAND_DONE_TIP,
  CONTEXT_CLEARED_TIP,
  type Cut,
  cutShortTip,
  emptyTurnTip,
  FORCED_STOP_TIP,
  type Outcome,
  planModeTip,
  toBreakdown,
} from './outcome.ts';
import { buildPrompt } from './prompt.ts';
import { createSteering } from './steering.ts';
import { setUserMessageStatus, storeUserMessage, type UserMessage } from './user-message.ts';

const STOP_GRACE_MS = 5_000;
// The protocol has no word for the end of work that no prompt began, and only Codex has one of its own.
const QUIET_MS = 5_000;
const STOPPED_QUIET_MS = 500;
/** Bots and teams pass it on as it is. Windows have their own words for it. */
const SILENCE_MESSAGE =
  'The agent was silent for too long. "LLM Prompt Timeout" in Settings → System gives a slow model more time';

interface TurnParts {
  launchable: LaunchableConversation;
  agent: AgentLife;
  optionChanges: OptionChanges;
}

export type Turn = ReturnType<typeof createTurn>;

/** One message and the agent's work on it, up to the last frame. */
export function createTurn(context: SessionContext, { launchable, agent, optionChanges }: TurnParts) {
  const id = randomUUID();
  const conversationId = launchable.conversation.id;
  const { signInHint, clearCommands = [] } = context.agents.traitsOf(launchable.launch.agentId);
  const stopping = new AbortController();
  const { listener, transcript, requests, isWaiting } = createTurnListener(context, launchable, {
    id,
    stopping: stopping.signal,
    onSignOfLife() {
      // What a server prints is none when its agent, which went on by itself, says that it has done.
      if (message || prompted?.isActive() !== false) patience?.renew();
    },
    onWriteFailed(error) {
      writeFailure ??= describeFailure(error);
      cut.error ??= writeFailure;
      // Not from within the write, whose caller is in the middle of a row.
      queueMicrotask(() => prompted && cancel(cut));
    },
  });
  /** Until an agent that goes on by itself has been quiet for a while, or wants a prompt for what the user has to say. */
  const hearing = Promise.withResolvers<void>();
  const steering = createSteering(context, conversationId, transcript.addTip, hearing.resolve);
  /** Set while the agent has the prompt. */
  let prompted: AgentSession | undefined;
  let optionsBefore: readonly ConfigOption[] = [];
  /** Absent when the agent goes on by itself. */
  let message: UserMessage | undefined;
  let cut: Cut = {};
  /** The user has said what to do instead, which gets the next turn. */
  let isCorrected = false;
  let writeFailure: TipErrorInfo | undefined;
  let patience: Patience | undefined;
  let graceTimer: NodeJS.Timeout | undefined;
  let hasStarted = false;
  let endOwnCommands: (() => Promise<void>) | undefined;
  let wasStoppedInCommand = false;

  /** Resolves after the turn's last frame, with the messages sent in mid-turn that the agent has yet to get. */
  async function seeThrough(work: Promise<PromptResponse>) {
    const outcome = await work.finally(transcript.endBlock).then(judgeAnswer, judgeFailure);
    patience?.stop();
    clearTimeout(graceTimer);
    const session = prompted;
    prompted = undefined;
    requests.withdrawAll();
    if (outcome.state !== 'ai_waiting_input') await session?.terminals.killAll();
    // Codex, for one, ends its turn when asked but leaves the command of that turn running.
    if (wasStoppedInCommand || (stopping.signal.aborted && isInCommand())) await endOwnCommands?.();
    const unread = await steering.settle();
    try {
      conclude(outcome, session);
    } finally {
      session?.setListener(undefined);
    }
    return { outcome, unread };
  }

  /** What follows must not overtake the message, and is sent on as soon as the agent has that. */
  function take(given: UserMessage, following: readonly UserMessage[]): Promise<PromptResponse> {
    message = given;
    for (const later of following) steering.send(later);
    return converse(given);
  }

  async function converse(message: UserMessage): Promise<PromptResponse> {
    // The sender must have its answer before anything else of this turn.
    await afterPendingWork();
    // After a power cut, a bot's message or a task that has had its effect might begin again.
    context.store.flush();
    stopping.signal.throwIfAborted();
    if (clearCommands.some((name) => message.text.trim() === `/${name}`)) return clearContext();
    // What the agent does by itself would end with its session.
    if (!prompted) await untilAborted(agent.renewIfOutdated(), stopping.signal);
    const mayRepeat = () => !transcript.hasOutput() && !stopping.signal.aborted;
    return agent.use((session) => prompt(session, message), { signal: stopping.signal, mayRepeat });
  }

  async function clearContext(): Promise<PromptResponse> {
    const context_reset_at = context.messages.timeOfNext(conversationId);
    await agent.stop();
    context.store.unbind(conversationId);
    context.conversations.patchExtra(conversationId, { context_reset_at });
    start();
    transcript.addTip(CONTEXT_CLEARED_TIP);
    return { stopReason: 'end_turn' };
  }

  async function prompt(session: AgentSession, message: UserMessage): Promise<PromptResponse> {
    await untilAborted(optionChanges.applyWaiting(session), stopping.signal);
    const target = { conversationId, turnId: id, message };
    const { request, binding } = await buildPrompt(context, session, target, transcript.addTip);
    // The engine ends its commands itself, and its other children belong to other conversations.
    if (!usesKestrix(launchable)) endOwnCommands = await session.connection.markChildren();

    // Only the blocks: the request's `_meta` may hold a provider's key.
    if (context.options.shouldDumpPrompts) console.info(`[prompt] ${conversationId}`, JSON.stringify(request.prompt));
    return context.doors.warden.supervise({ launchable, turnId: id }, async () => {
      stopping.signal.throwIfAborted();
      context.store.bind(conversationId, binding);
      start();
      session.reports.tellVersion(session.connection.handshake.agentInfo);
      prompted = session;
      optionsBefore = session.options.list();
      session.setListener(listener);
      session.reports.requestBegan(session.options, launchable.conversation.model?.model);
      patience?.stop();
      patience = startPatience(silenceLimitMs(context.settings), onSilence);
      const answer = session.connection.agent.request('session/prompt', request);
      steering.open(session);
      return untilAborted(answer, session.ended);
    });
  }

  /** Hears an agent that works without a prompt. The first message that it gets meanwhile is the prompt of the same turn. */
  async function overhear(session: AgentSession): Promise<PromptResponse> {
    prompted = session;
    session.setListener(listener);
    steering.open(session);
    // Whoever says that it has done may leave a server running.
    const isAtWork = () => requests.count() > 0 || (session.isActive() ?? isWaiting());
    patience = startPatience(QUIET_MS, () => (isAtWork() ? patience?.renew() : hearing.resolve()));
    // An agent that was asked to stop and goes on would else begin a turn of its own again, over and over.
    stopping.signal.addEventListener('abort', () => {
      patience?.stop();
      patience = startPatience(STOPPED_QUIET_MS, hearing.resolve);
    });
    await untilAborted(hearing.promise, session.ended);
    const [given, ...following] = stopping.signal.aborted || isCorrected ? [] : await steering.settle();
    if (!given) return { stopReason: 'end_turn' };
    setUserMessageStatus(context, conversationId, given.id, 'finish');
    return take(given, following);
  }

  function isInCommand(): boolean {
    return transcript.listOpenCalls().some(({ kind }) => kind === 'execute');
  }

  function start(): void {
    if (!hasStarted) transcript.start();
    hasStarted = true;
  }

  function judgeAnswer(answer: PromptResponse): Outcome {
    if (cut.error) return { state: 'error', error: cut.error };
    // Claude may end a turn of its own accord before it is stopped for a correction.
    const isCut = stopping.signal.aborted || isCorrected || answer.stopReason === 'cancelled';
    if (!isCut && prompted?.hasFailed()) {
      return { state: 'error', error: agentFailure('UNKNOWN_UPSTREAM_ERROR', 'The model service failed').info };
    }
    return { state: isCut ? 'stopped' : 'ai_waiting_input', answer };
  }

  function judgeFailure(error: unknown): Outcome {
    if (stopping.signal.aborted && !cut.error) return { state: 'stopped' };
    return {
      state: 'error',
      error: cut.error ?? withSignInHint(describeFailure(preferProviderFailure(error)), signInHint),
    };
  }

  function conclude(outcome: Outcome, session: AgentSession | undefined): void {
    start();
    requests.withdrawAll();
    if (outcome.state === 'error') {
      transcript.fail(outcome.error);
      return;
    }
    if (outcome.state === 'ai_waiting_input') {
      const tip =
        transcript.hasOutput() || !message
          ? cutShortTip(outcome.answer.stopReason)
          : (planModeTip(optionsBefore, session?.options.list() ?? []) ?? describeSilence(message, outcome.answer));
      if (tip) transcript.addTip(tip);
    }
    if (cut.tip) transcript.addTip(cut.tip);
    const tokens = outcome.answer?.usage && toBreakdown(outcome.answer.usage);
    if (tokens) session?.reports.usageChanged({ _meta: tokens });
    transcript.finish(tokens ?? null, stopping.signal.aborted);
  }

  function describeSilence({ text }: UserMessage, { stopReason, usage }: PromptResponse): TipsMessageContent {
    // Codex has no word for a command that has worked, but tells that no model was asked.
    if (text.startsWith('/') && usage === null) return COMMAND_DONE_TIP;
    return emptyTurnTip(stopReason, context.store.findUsage(conversationId), signInHint);
  }

  function onSilence(): void {
    if (isWaiting()) patience?.renew();
    else cancel({ error: agentFailure('USER_LLM_PROVIDER_TIMEOUT', SILENCE_MESSAGE).info });
  }

  function cancel(by: Cut = {}, { isForNext = false } = {}): void {
    // Who stops it now wants nothing instead, either.
    if (!isForNext) isCorrected = false;
    if (stopping.signal.aborted) return;
    cut = by;
    stopping.abort();
    if (prompted) askToStop(prompted);
    requests.withdrawAll();
  }

  function askToStop({ id: sessionId, connection, terminals, abandon }: AgentSession): void {
    void allowTime(connection.agent.notify('session/cancel', { sessionId }), STOP_GRACE_MS);
    void terminals.killAll();
    wasStoppedInCommand = isInCommand();
    graceTimer = setTimeout(() => {
      transcript.addTip(FORCED_STOP_TIP);
      void abandon();
    }, STOP_GRACE_MS);
  }

  function steer(message: UserMessage): void {
    transcript.endBlock();
    storeUserMessage(context, { conversationId, turnId: id, status: 'pending' }, message);
    steering.send(message);
  }

  /** For the next turn, which begins before anybody else hears of this one's end. */
  function keepForNext(message: UserMessage): void {
    isCorrected = true;
    transcript.endBlock();
    storeUserMessage(context, { conversationId, turnId: id, status: 'pending' }, message);
    steering.close();
    steering.send(message);
  }

  return {
    id,
    run: (given: UserMessage, following: readonly UserMessage[]) => seeThrough(take(given, following)),
    follow: (session: AgentSession) => seeThrough(overhear(session)),
    /** For output that comes before this turn's own prompt is out. */
    hear(): TurnListener {
      start();
      return listener;
    },
    cancel,
    steer,
    keepForNext,
    requests,
    isStopping: () => stopping.signal.aborted,
    /** What the user has said in it still counts. */
    goesOn: () => !stopping.signal.aborted || isCorrected,
    /** Why rows of this turn are missing in the database. */
    getWriteFailure: () => writeFailure,
  };
}
