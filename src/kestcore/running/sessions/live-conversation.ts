import { isLegacyConversationType } from '../../../common/conversation-kind.ts';
import type { ConversationRuntimeState, SendMessageResult } from '../../../common/records/conversation.ts';
import type { TurnCompletedEvent } from '../../../common/records/turn.ts';
import { capabilitiesOf, describeFailure } from '../../base/acp/service.ts';
import { ApiError, ConversationBusyError } from '../../base/errors.ts';
import { allowTime } from '../../base/waiting.ts';
import type { Connections } from './agent/connections.ts';
import { type AgentLife, createAgentLife } from './agent/life.ts';
import { createOptionChanges } from './agent/option-changes.ts';
import type { TurnListener } from './agent/session.ts';
import type { SessionContext } from './context.ts';
import type { Origin } from './doors.ts';
import type { Cut, Outcome } from './turn/outcome.ts';
import { createTurnCloser } from './turn/recovery.ts';
import { createTurn, type Turn } from './turn/turn.ts';
import { setUserMessageStatus, storeUserMessage, type UserMessage } from './turn/user-message.ts';

// Time for an agent to write its own history down before its process is ended.
const WIND_DOWN_MS = 500;
const REFUSAL_GRACE_MS = 2_000;

export const IDLE: ConversationRuntimeState = {
  state: 'idle',
  can_send_message: true,
  has_task: false,
  is_processing: false,
  pending_confirmations: 0,
  turn_id: null,
  supports_midturn_delivery: false,
};

export type LiveConversation = ReturnType<typeof createLiveConversation>;

/** What goes on in one conversation: its agent, and one turn after another. */
export function createLiveConversation(context: SessionContext, connections: Connections, id: string) {
  const { conversations, doors, messages, store } = context;
  let turn: Turn | undefined;
  let turnsEnded: Promise<void> = Promise.resolve();
  let userSpokeAtMs = 0;
  let halting: Promise<void> | undefined;
  const agent: AgentLife = createAgentLife(context, connections, id, {
    isBusy: () => turn !== undefined,
    findListener,
  });
  const optionChanges = createOptionChanges(context, id);
  const closer = createTurnCloser(context, id);

  function describe(): ConversationRuntimeState {
    const session = agent.getSession();
    const supports_midturn_delivery = session !== undefined && capabilitiesOf(session.connection).canSteer;
    if (!turn) return { ...IDLE, has_task: session !== undefined, supports_midturn_delivery };
    const pending_confirmations = turn.requests.count();
    return {
      state: turn.isStopping() ? 'cancelling' : pending_confirmations > 0 ? 'waiting_confirmation' : 'running',
      can_send_message: false,
      has_task: true,
      task_status: 'running',
      is_processing: true,
      pending_confirmations,
      turn_id: turn.id,
      supports_midturn_delivery,
    };
  }

  function send(message: UserMessage): SendMessageResult {
    const { conversation, isArchived } = conversations.getPlaced(id);
    if (isLegacyConversationType(conversation.type)) {
      throw new ApiError(
        'CONVERSATION_ARCHIVED',
        'The agent of this conversation no longer runs. It can only be read.',
      );
    }
    if (isArchived) {
      throw new ApiError(
        'CONVERSATION_ARCHIVED',
        'This conversation is archived. To go on, restore it in Settings, under Archived conversations.',
      );
    }
    const { state, supports_midturn_delivery } = describe();
    // A driver waits for the end of its own turn, so its message must not vanish into another one.
    if (turn && !(message.origin === 'user' && supports_midturn_delivery && state !== 'cancelling')) {
      throw new ConversationBusyError('turnRunning');
    }
    if (message.origin === 'user') userSpokeAtMs = Date.now();
    store.addPeers(
      id,
      [...message.mentions, ...(message.sender ? [message.sender] : [])].map((peer) => peer.id),
    );
    const receiver = turn ?? openTurn();
    if (receiver === turn) {
      receiver.steer(message);
    } else {
      storeUserMessage(context, { conversationId: id, turnId: receiver.id, status: 'finish' }, message);
      begin(receiver, message, []);
    }
    return { turn_id: receiver.id, runtime: describe(), msg_id: message.id };
  }

  /** Ends the turn, within which the user has refused a step, and begins the next one with what they want instead. */
  async function correct(refused: Turn, message: UserMessage): Promise<void> {
    userSpokeAtMs = Date.now();
    refused.keepForNext(message);
    // Codex ends its turn by itself: it would lose a message sent into it, but keeps what it runs in the background.
    if (describe().supports_midturn_delivery) await allowTime(turnsEnded, REFUSAL_GRACE_MS);
    // Other agents would go on without knowing what is wanted.
    if (turn === refused) refused.cancel({}, { isForNext: true });
  }

  /** What an agent does by itself is a turn like any other: stored, shown, and ended by Stop. */
  function findListener(): TurnListener | undefined {
    const session = agent.getSession();
    if (!turn && session && !halting) {
      const next = openTurn();
      track(next, 'agent', () => next.follow(session));
    }
    return turn?.hear();
  }

  function openTurn(): Turn {
    closer.catchUp();
    return createTurn(context, { launchable: conversations.getLaunchable(id), agent, optionChanges });
  }

  function begin(next: Turn, message: UserMessage, following: UserMessage[]): void {
    track(next, message.origin, () => next.run(message, following));
  }

  function track(next: Turn, origin: Origin, run: () => ReturnType<Turn['run']>): void {
    store.openTurn(id, next.id);
    conversations.touch(id);
    turn = next;
    turnsEnded = run()
      .catch((error: unknown) => {
        console.error('[sessions] A turn could not be written down:', error);
        return { outcome: { state: 'error', error: describeFailure(error) } satisfies Outcome, unread: [] };
      })
      .then(({ outcome, unread }) => {
        try {
          complete(next, outcome.state, unread);
        } finally {
          void doors.turnEnds.tell({
            conversationId: id,
            turnId: next.id,
            origin,
            outcome,
            isStop: outcome.state === 'stopped' && !next.goesOn() && !halting,
            nextTurnId: turn?.id,
          });
        }
      })
      .catch((error: unknown) => console.error('[sessions] A turn could not be completed:', error));
  }

  /** A message that came too late for its turn gets the next one, unless the user has stopped the work. */
  function complete(ended: Turn, state: Outcome['state'], unread: UserMessage[]): void {
    turn = undefined;
    agent.keepAlive();
    const goesOn = state !== 'error' && ended.goesOn();
    const [message, ...following] = goesOn ? unread : [];
    for (const dropped of goesOn ? [] : unread) setUserMessageStatus(context, id, dropped.id, 'error');
    if (message) setUserMessageStatus(context, id, message.id, 'finish');
    const end = describeEnd(ended, state);
    closer.close(ended.id, ended.getWriteFailure());
    flush();
    try {
      if (message) beginWaiting(message, following);
    } finally {
      // Told that it is idle, a window would send what waits in its queue.
      context.broadcast('turn.completed', { ...end, runtime: describe() });
      conversations.touch(id);
    }
  }

  function beginWaiting(message: UserMessage, following: UserMessage[]): void {
    const next = openTurn();
    for (const taken of [message, ...following]) messages.update(id, taken.id, { backend_turn_id: next.id });
    begin(next, message, following);
  }

  function describeEnd(ended: Turn, state: Outcome['state']): TurnCompletedEvent {
    const { conversation, workspace } = conversations.getPlaced(id);
    const { model, extra } = conversation;
    const last = findLastText();
    return {
      session_id: id,
      turn_id: ended.id,
      status: 'finished',
      state,
      detail: '',
      can_send_message: true,
      runtime: describe(),
      workspace,
      model: {
        platform: extra.backend ?? conversation.type,
        name: model?.provider_id ?? extra.agent_name ?? '',
        use_model: model?.model ?? extra.current_model_id ?? '',
      },
      last_message: last ?? { content: null, created_at: Date.now() },
    };
  }

  function findLastText() {
    try {
      return messages.latest(id, 'text');
    } catch (error) {
      // Reading joins the pieces of a row, which takes room; the windows must hear of the end all the same.
      console.error('[sessions] The end of a turn could not be read:', error);
      return undefined;
    }
  }

  function flush(): void {
    try {
      store.flush();
    } catch (error) {
      console.error('[sessions] The end of a turn may not outlive a power cut:', error);
    }
  }

  /** Ends the turn and the agent. A message sent meanwhile starts them anew. */
  function halt(cut?: Cut): Promise<void> {
    halting ??= windDown(cut).finally(() => {
      halting = undefined;
    });
    return halting;
  }

  async function windDown(cut: Cut | undefined): Promise<void> {
    const ended = turnsEnded;
    turn?.cancel(cut);
    if (turn) await allowTime(ended, WIND_DOWN_MS);
    await Promise.all([agent.stop(), ended]);
  }

  return {
    agent,
    optionChanges,
    describe,
    send,
    correct,
    halt,
    getTurn: () => turn,
    getHalting: () => halting,
    getUserSpokeAtMs: () => userSpokeAtMs,
  };
}
