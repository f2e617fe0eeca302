import { setImmediate as nextTurn } from 'node:timers/promises';

interface SentMessage {
  id?: number;
  method: string;
  params: unknown;
}

/** The far end of a topic's transport, for orders of events that a real socket cannot be made to produce. */
export function createScriptedTopic() {
  const sent: SentMessage[] = [];
  const frameListeners = new Set<(frame: unknown) => void>();
  const reconnectListeners = new Set<() => void>();

  async function deliver(frame: unknown): Promise<void> {
    for (const listener of frameListeners) listener(frame);
    await nextTurn();
  }

  const topic = {
    isOpen: true,
    transport: {
      send(message: object): boolean {
        if (topic.isOpen) sent.push(JSON.parse(JSON.stringify(message)));
        return topic.isOpen;
      },
      onFrame: (listener: (frame: unknown) => void) => listen(frameListeners, listener),
      onReconnect: (listener: () => void) => listen(reconnectListeners, listener),
    },
    deliver,
    /** Answers the latest request with this method. */
    answer: (method: string, outcome: { result: unknown } | { error: object }) =>
      deliver({ id: sent.findLast((message) => message.method === method)?.id, ...outcome }),
    async reconnect(): Promise<void> {
      for (const listener of reconnectListeners) listener();
      await nextTurn();
    },
    /** The parameters of every message with this method so far. */
    async listSent(method: string): Promise<unknown[]> {
      await nextTurn();
      return sent.filter((message) => message.method === method).map(({ params }) => params);
    },
  };
  return topic;
}

function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
