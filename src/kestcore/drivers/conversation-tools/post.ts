import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { Database } from '../../base/database/database.ts';
import { isTurnRunning } from '../../base/errors.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { Lifetime } from '../../base/start.ts';
import type { ConversationService } from '../../data/conversations/service.ts';
import type { SettingsService } from '../../data/settings/service.ts';
import type { SessionService, TurnEnd } from '../../running/sessions/service.ts';
import { createLetterStore } from './letter-store.ts';

// A turn can take minutes, so a shorter period would never see a loop.
const PERIOD_MS = 60 * 60_000;
const MESSAGES_PER_PERIOD = 10;

export interface PostParts extends Pick<Lifetime, 'listening'> {
  broadcast: Broadcast;
  database: Database;
  conversations: Pick<ConversationService, 'find'>;
  getSignedInUser(): { id: string };
  sessions: Pick<SessionService, 'send' | 'onTurnEnded' | 'isPeer' | 'userSpokeAtMs'>;
  settings: Pick<SettingsService, 'getSystem'>;
}

export type Post = ReturnType<typeof createPost>;

/** Carries messages between conversations. One to a busy conversation waits for the end of its turn. */
export function createPost(parts: PostParts) {
  const { broadcast, conversations, getSignedInUser, sessions, settings } = parts;
  const sentAtMsByPair = new Map<string, number[]>();
  const waiting = createLetterStore(parts.database);
  /** The conversations to which a letter is on its way. */
  const receiving = new Set<string>();
  const isEnabled = () => settings.getSystem().cross_session_message_enabled;

  /** Throws what the sending agent should be told. */
  async function send(fromId: string, toId: string, text: string): Promise<'delivered' | 'queued'> {
    if (!isEnabled()) throw new Error('The user has switched messages between conversations off');
    const [from, to] = [conversations.find(fromId), conversations.find(toId)];
    if (!from || !to || fromId === toId || !sessions.isPeer(fromId, toId)) {
      throw new Error(
        'You can write only to a conversation that the user has mentioned here, or that has written to you',
      );
    }
    countOrRefuse(from, to);
    if (await deliver(from, to, text)) return 'delivered';
    waiting.add({ from_id: fromId, to_id: toId, text });
    return 'queued';
  }

  /** The count begins anew when the user speaks in either conversation, since then somebody is watching. */
  function countOrRefuse(from: ApiConversation, to: ApiConversation): void {
    const pair = `${from.id}->${to.id}`;
    const sinceMs = Math.max(Date.now() - PERIOD_MS, sessions.userSpokeAtMs(from.id), sessions.userSpokeAtMs(to.id));
    const sentAtMs = (sentAtMsByPair.get(pair) ?? []).filter((timeMs) => timeMs >= sinceMs);
    if (sentAtMs.length < MESSAGES_PER_PERIOD) {
      sentAtMsByPair.set(pair, [...sentAtMs, Date.now()]);
      return;
    }
    broadcast('sessionMessage.rateLimited', {
      user_id: getSignedInUser().id,
      from_conversation_id: from.id,
      from_name: from.name,
      to_conversation_id: to.id,
      to_name: to.name,
    });
    throw new Error('Not sent: you have written to this conversation too often. Do not try again; tell the user.');
  }

  /** False when the conversation is busy. */
  async function deliver(from: ApiConversation, to: ApiConversation, text: string): Promise<boolean> {
    const guidance = `The next message is not from the user, but from the agent of their conversation "${from.name}". If it needs an answer, send that with orvel_send_message to the conversation ${from.id}.`;
    // Windows would draw the blocks of an attachment or a mention that the sender made up.
    const content = text.replace(/\[\[(?=\/?KEST_)/g, '[ [');
    const workspace = from.extra.workspace === to.extra.workspace ? 'same' : (from.extra.workspace ?? '');
    const sender = { id: from.id, name: from.name, workspace };
    try {
      await sessions.send(to.id, { content, guidance, sender, origin: 'conversation' });
      return true;
    } catch (error) {
      if (isTurnRunning(error)) return false;
      throw error;
    }
  }

  async function goOnAfter({ conversationId, isStop }: TurnEnd): Promise<void> {
    // A letter that was still under way would start again what the user has just stopped.
    if (isStop) waiting.removeOf(conversationId);
    await deliverNext(conversationId);
  }

  async function deliverNext(toId: string): Promise<void> {
    if (!isEnabled()) waiting.clear();
    const letter = receiving.has(toId) ? undefined : waiting.findNext(toId);
    const [from, to] = letter ? [conversations.find(letter.from_id), conversations.find(toId)] : [];
    if (!letter || !from || !to) return;
    receiving.add(toId);
    let isSettled = true;
    try {
      isSettled = await deliver(from, to, letter.text);
    } finally {
      receiving.delete(toId);
      if (isSettled) waiting.remove(letter.id);
    }
    // The other chat's turn may be over already.
    if (isSettled) await deliverNext(toId);
  }

  /** The turns that letters waited for have ended with the backend before this one. */
  async function resume(): Promise<void> {
    await parts.listening;
    for (const toId of waiting.listReceivers()) {
      await deliverNext(toId).catch((error: unknown) => console.error('[post] A letter was not delivered:', error));
    }
  }
  void resume();

  return { send, stop: sessions.onTurnEnded(goOnAfter) };
}
