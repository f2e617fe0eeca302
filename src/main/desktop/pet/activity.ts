import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { TurnCompletedEvent } from '../../../common/records/turn.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { BackendEar } from '../../backend/events/events.ts';
import type { PetEvent } from './state-machine.ts';

/** A conversation in which a turn runs is among the last changed. */
const RECENT_COUNT = 30;
const REQUEST_FRAMES = ['permission', 'acp_permission', 'ask'];
const TURN_FRAMES = new Map<unknown, 'turn-started' | 'turn-failed'>([
  ['start', 'turn-started'],
  ['error', 'turn-failed'],
]);
const TURN_ENDS = new Map<unknown, 'turn-stopped' | 'turn-failed'>([
  ['stopped', 'turn-stopped'],
  ['error', 'turn-failed'],
]);

export interface OpenRequest {
  conversationId: string;
  conversation?: Conversation;
  confirmation: Confirmation;
}

interface ActivityListener {
  ear: Pick<BackendEar, 'on' | 'onJoined'>;
  listRunning(): Iterable<string>;
  onEvent(event: PetEvent): void;
  /** All that are open, the oldest first. */
  onRequests(requests: OpenRequest[]): void;
}

/** Hears what the agents do. Returns the function that ends the listening. */
export function watchActivity({ ear, listRunning, onEvent, onRequests }: ActivityListener): () => void {
  const requests = new Map<string, OpenRequest[]>();
  // In turns, so that an older answer never replaces a newer one.
  const enqueue = createSerialQueue();
  let isStopped = false;

  function ask(work: () => Promise<void>): void {
    enqueue(work).catch((error: unknown) => console.warn('[Pet] Failed to ask the backend:', error));
  }

  async function readRequests(conversationId: string): Promise<void> {
    // A conversation that was deleted, or a backend that has gone, has none open.
    const open = await ipcBridge.conversation.confirmation.list
      .invoke({ conversation_id: conversationId })
      .catch(() => []);
    if (open.length > 0) {
      const conversation = await ipcBridge.conversation.get.invoke({ id: conversationId }).catch(() => undefined);
      requests.set(
        conversationId,
        open.map((confirmation) => ({ conversationId, conversation, confirmation })),
      );
    } else if (!requests.delete(conversationId)) return;
    if (!isStopped) onRequests([...requests.values()].flat());
  }

  async function catchUp(): Promise<void> {
    const isAnyRunning = (await ipcBridge.conversation.activeCount.invoke()) > 0;
    const recent = isAnyRunning
      ? (await ipcBridge.database.getUserConversations.invoke({ limit: RECENT_COUNT })).items
      : [];
    for (const id of new Set([...listRunning(), ...requests.keys(), ...recent.map((one) => one.id)])) {
      const conversation = await ipcBridge.conversation.get.invoke({ id }).catch(() => undefined);
      onEvent({ type: conversation?.runtime?.is_processing ? 'turn-started' : 'turn-stopped', conversationId: id });
      await readRequests(id);
    }
  }

  function hearFrame({ type, conversation_id: id }: ResponseStreamEvent): void {
    if (!id) return;
    const event = TURN_FRAMES.get(type);
    if (event) onEvent({ type: event, conversationId: id });
    if (REQUEST_FRAMES.includes(type)) ask(() => readRequests(id));
  }

  function hearEnd({ state, session_id: id }: TurnCompletedEvent): void {
    onEvent({ type: TURN_ENDS.get(state) ?? 'turn-finished', conversationId: id });
    if (requests.has(id)) ask(() => readRequests(id));
  }

  const stopListening = [
    ear.on('message.stream', hearFrame),
    ear.on('turn.completed', hearEnd),
    ear.on('confirmation.remove', ({ conversation_id: id }) => ask(() => readRequests(id))),
    ear.onJoined(() => ask(catchUp)),
  ];
  return () => {
    isStopped = true;
    for (const stop of stopListening) stop();
  };
}
