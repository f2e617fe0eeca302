import type { TipsMessageContent } from '../../../../common/records/tip.ts';
import { isRecord } from '../../../../common/values.ts';
import { allowTime } from '../../../base/waiting.ts';
import type { AgentSession } from '../agent/session.ts';
import type { SessionContext } from '../context.ts';
import { toBlocks } from './prompt.ts';
import { setUserMessageStatus, type UserMessage } from './user-message.ts';

const LAST_ANSWER_LIMIT_MS = 2_000;

/** The messages that the user sends into one running turn. */
export function createSteering(
  context: Pick<SessionContext, 'broadcast' | 'messages' | 'skills'>,
  conversationId: string,
  tellUser: (tip: TipsMessageContent) => void,
) {
  const deliveries: Promise<void>[] = [];
  const unconfirmed = new Set<UserMessage>();
  const unread: UserMessage[] = [];

  async function deliver(session: AgentSession, message: UserMessage): Promise<void> {
    const answer = await session.connection.agent.request('_session/steering', {
      sessionId: session.id,
      prompt: await toBlocks(context, session, conversationId, message, tellUser),
      // An agent whose turn has just ended would begin one that we know nothing of.
      _meta: { steering: { idleBehavior: 'promptRequired' } },
    });
    const outcome = isRecord(answer) ? answer.outcome : undefined;
    if (outcome === 'injected' && unconfirmed.delete(message)) {
      setUserMessageStatus(context, conversationId, message.id, 'finish');
    } else if (outcome === 'promptRequired' && unconfirmed.delete(message)) {
      unread.push(message);
    }
  }

  /** Without a session the turn's own prompt is not out yet, and this message must not overtake it. */
  function send(session: AgentSession | undefined, message: UserMessage): void {
    if (!session) {
      unread.push(message);
      return;
    }
    unconfirmed.add(message);
    const warn = (error: unknown) => console.warn('[sessions] A message may not have reached the running turn:', error);
    deliveries.push(deliver(session, message).catch(warn));
  }

  /** Marks the messages whose fate the agent never told, and gives back those that it surely has not read. */
  async function settle(): Promise<UserMessage[]> {
    await allowTime(Promise.all(deliveries), LAST_ANSWER_LIMIT_MS);
    for (const { id } of unconfirmed) setUserMessageStatus(context, conversationId, id, 'rezu');
    unconfirmed.clear();
    return unread;
  }

  return { send, settle };
}
