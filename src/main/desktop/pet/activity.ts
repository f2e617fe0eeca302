import { WebSocket } from 'ws';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getWsUrl } from '../../../common/backend-client/address.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { setPetNotifyHook } from '../../base/bridge/adapter.ts';
import type { PetEvent } from './state-machine.ts';

const RECONNECT_DELAY_MS = 1_000;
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
  confirmation: Confirmation;
}

interface ActivityListener {
  listRunning(): Iterable<string>;
  onEvent(event: PetEvent): void;
  /** All that are open, the oldest first. */
  onRequests(requests: OpenRequest[]): void;
}

/** Hears what the agents do, through a socket of the host's own. Returns the function that ends the listening. */
export function watchActivity({ listRunning, onEvent, onRequests }: ActivityListener): () => void {
  const requests = new Map<string, Confirmation[]>();
  // In turns, so that an older answer never replaces a newer one.
  const enqueue = createSerialQueue();
  let socket: WebSocket | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;

  function ask(work: () => Promise<void>): void {
    enqueue(work).catch((error: unknown) => console.warn('[Pet] Failed to ask the backend:', error));
  }

  async function readRequests(conversationId: string): Promise<void> {
    // A conversation that was deleted, or a backend that has gone, has none open.
    const open = await ipcBridge.conversation.confirmation.list
      .invoke({ conversation_id: conversationId })
      .catch(() => []);
    if (open.length > 0) requests.set(conversationId, open);
    else if (!requests.delete(conversationId)) return;
    if (!isStopped)
      onRequests(
        [...requests].flatMap(([id, all]) => all.map((confirmation) => ({ conversationId: id, confirmation }))),
      );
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

  function interpret(name: unknown, data: unknown): void {
    const conversationId = isRecord(data) && (data.conversation_id ?? data.session_id);
    if (!isRecord(data) || typeof conversationId !== 'string') return;
    const isFrame = name === 'message.stream';
    const type =
      name === 'turn.completed'
        ? (TURN_ENDS.get(data.state) ?? 'turn-finished')
        : isFrame && TURN_FRAMES.get(data.type);
    if (type) onEvent({ type, conversationId });
    const mayHaveChanged =
      name === 'confirmation.remove' || (name === 'turn.completed' && requests.has(conversationId));
    if (mayHaveChanged || (isFrame && REQUEST_FRAMES.includes(String(data.type))))
      ask(() => readRequests(conversationId));
  }

  function connect(): void {
    const headers = globalThis.__orvelCoreHeaders?.();
    if (!headers) {
      timer = setTimeout(connect, RECONNECT_DELAY_MS);
      return;
    }
    socket = new WebSocket(getWsUrl(), { headers });
    socket.on('open', () => ask(catchUp));
    socket.on('message', (text) => {
      const frame = parseJson(String(text));
      if (isRecord(frame)) interpret(frame.name, frame.data);
    });
    socket.on('error', (error) => console.debug('[Pet] The socket failed:', error.message));
    socket.on('close', () => {
      if (!isStopped) timer = setTimeout(connect, RECONNECT_DELAY_MS);
    });
  }

  connect();
  setPetNotifyHook(interpret);
  return () => {
    isStopped = true;
    setPetNotifyHook(null);
    clearTimeout(timer);
    socket?.terminate();
  };
}
