import { EventEmitter } from 'node:events';
import type { WebSocket } from 'ws';
import type { BackendEventName, BackendEvents } from '../../../common/api/backend-events.ts';
import { getWsUrl } from '../../../common/backend-client/address.ts';
import { LISTEN_TO_FRAME } from '../../../common/bridge/protocol.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import type { BackendState } from '../process/state.ts';

const RECONNECT_DELAY_MS = 1_000;

export type BackendEar = ReturnType<typeof listenToBackend>;

/** The host's one line to what the backend tells. It is there whenever the backend is, and carries only what is heard. */
export function listenToBackend(backend: Pick<BackendState, 'isReady' | 'onChange'>) {
  const events = new EventEmitter();
  const joinListeners = new Set<() => void>();
  let socket: WebSocket | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isConnecting = false;
  let isStopped = false;

  const isJoined = () => socket !== undefined && socket.readyState === socket.OPEN;

  async function connect(): Promise<void> {
    if (socket || isConnecting || isStopped || !backend.isReady()) return;
    isConnecting = true;
    // A start has no time for this library.
    const { WebSocket } = await import('ws');
    isConnecting = false;
    if (isStopped) return;
    const next = new WebSocket(getWsUrl(), { headers: globalThis.__orvelCoreHeaders?.() });
    socket = next;
    next.on('open', () => {
      sayWhatIsHeard();
      for (const listener of joinListeners) listener();
    });
    next.on('message', (text) => {
      const frame = parseJson(String(text));
      if (!isRecord(frame) || typeof frame.name !== 'string') return;
      if (events.listenerCount(frame.name) > 0) events.emit(frame.name, frame.data);
    });
    next.on('error', (error) => console.debug('[backend] The line failed:', error.message));
    next.on('close', () => {
      socket = undefined;
      if (!isStopped) timer = setTimeout(connect, RECONNECT_DELAY_MS);
    });
  }

  function sayWhatIsHeard(): void {
    if (isJoined()) socket?.send(JSON.stringify({ name: LISTEN_TO_FRAME, data: events.eventNames() }));
  }

  const stopWaiting = backend.onChange(() => void connect());
  void connect();

  return {
    isJoined,
    on<Name extends BackendEventName>(name: Name, listener: (data: BackendEvents[Name]) => void): () => void {
      events.on(name, listener);
      sayWhatIsHeard();
      return () => {
        events.off(name, listener);
        sayWhatIsHeard();
      };
    },
    /** For whoever must read anew what was told while there was no line. Called at once when there is one. */
    onJoined(listener: () => void): () => void {
      joinListeners.add(listener);
      if (isJoined()) listener();
      return () => void joinListeners.delete(listener);
    },
    async stop(): Promise<void> {
      isStopped = true;
      stopWaiting();
      clearTimeout(timer);
      socket?.terminate();
    },
  };
}
