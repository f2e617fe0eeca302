import type { TipsMessageContent } from '../../../../common/records/tip.ts';
import { createSerialQueue } from '../../../../common/serial-queue.ts';
import { isRecord } from '../../../../common/values.ts';
import { capabilitiesOf } from '../../../base/acp/service.ts';
import { allowTime } from '../../../base/waiting.ts';
import type { AgentSession } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import { toBlocks } from './prompt.ts';
import { setUserMessageStatus, type UserMessage } from './user-message.ts';

const LAST_ANSWER_LIMIT_MS = 2_000;

/** The messages that the user sends into one running turn. `onPromptRequired` hears when there is none for the agent. */
export function createSteering(
  context: Pick<SessionContext, 'broadcast' | 'messages' | 'skills'>,
  conversationId: string,
  tellUser: (tip: TipsMessageContent) => void,
  onPromptRequired: () => void,
) {
  const deliveries: Promise<void>[] = [];
  const enqueue = createSerialQueue();
  /** In the order in which they were written, until the agent has read them. */
  const pending = new Map<UserMessage, 'kept' | 'sent'>();
  let receiver: AgentSession | undefined;

  async function deliver(session: AgentSession, message: UserMessage): Promise<void> {
    const sent = await enqueue(async () => {
      const prompt = await toBlocks(context, session, conversationId, message, tellUser);
      // A picture takes a while, in which the turn may have ended, or the message begun the next one.
      if (receiver !== session || pending.get(message) !== 'kept') return undefined;
      pending.set(message, 'sent');
      const answer = session.connection.agent.request('_session/steering', {
        sessionId: session.id,
        prompt,
        // An agent whose turn has just ended would begin one that we know nothing of.
        _meta: { steering: { idleBehavior: 'promptRequired' } },
      });
      return { answer };
    });
    const answer = await sent?.answer;
    const outcome = isRecord(answer) ? answer.outcome : undefined;
    if (outcome === 'injected' && pending.delete(message)) {
      setUserMessageStatus(context, conversationId, message.id, 'finish');
    } else if (outcome === 'promptRequired' && pending.has(message)) {
      pending.set(message, 'kept');
      onPromptRequired();
    }
  }

  function send(message: UserMessage): void {
    pending.set(message, 'kept');
    if (!receiver) return;
    const warn = (error: unknown) => console.warn('[sessions] A message may not have reached the running turn:', error);
    deliveries.push(deliver(receiver, message).catch(warn));
  }

  /** From now on the agent gets each message at once, after those that were kept for it. */
  function open(session: AgentSession): void {
    if (!capabilitiesOf(session.connection).canSteer) return;
    receiver = session;
    for (const [message, state] of pending) if (state === 'kept') send(message);
  }

  /** Keeps what is sent from now on. */
  function close(): void {
    receiver = undefined;
  }

  /** Marks the messages whose fate the agent never told, and gives back those that it surely has not read. */
  async function settle(): Promise<UserMessage[]> {
    close();
    await allowTime(Promise.all(deliveries), LAST_ANSWER_LIMIT_MS);
    const unread = [...pending].flatMap(([message, state]) => {
      if (state === 'kept') return message;
      setUserMessageStatus(context, conversationId, message.id, 'rezu');
      return [];
    });
    pending.clear();
    return unread;
  }

  return { send, open, close, settle };
}
