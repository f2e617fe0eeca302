import { SOCKET_UNAUTHORIZED_CODE } from '../backend-protocol.ts';
import { type BridgeEmitter, trustPeer } from '../bridge/endpoints.ts';
import { isRecord, parseJson } from '../values.ts';
import { getWsUrl, isPage, isWebUiBrowserMode } from './address.ts';
import { previewForLog } from './redact.ts';
import { renewSession } from './session.ts';
import { watchLine } from './watch-line.ts';

/** Made by the socket itself when it opens after a loss or a failed try: listeners reload what they may have missed. */
export const REALTIME_RECONNECTED_EVENT = 'realtime.reconnected';
/** Made when the socket's first try succeeds: what could not be sent until now can be. */
export const REALTIME_CONNECTED_EVENT = 'realtime.connected';

/** Made when the socket is away for several seconds, which a restart of the backend takes, or has fallen silent. */
export const REALTIME_LOST_EVENT = 'realtime.lost';

const ATTEMPTS_BEFORE_LOST = 3;
const FIRST_RECONNECT_DELAY_MS = 1000;
const MAX_RECONNECT_DELAY_MS = 30_000;
const LOGGED_PAYLOAD_LENGTH = 200;
/** Hundreds of these come in a second, and each logged line travels on to the host. Topics log their own summaries. */
const UNLOGGED_EVENTS = new Set(['message.stream', 'fs', 'scm']);

/** This window's one socket to the backend. It opens at first use, and never in the host. */
export const { ensureWs, renewWs, doubtWs, wsSend, wsEmitter, wsMappedEmitter } = createRealtimeSocket();

export function createRealtimeSocket() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let socket: WebSocket | undefined;
  let reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  let reconnectAttempt = 0;
  let hasOpened = false;

  /** Also cuts the wait for the next attempt short. */
  function ensureWs(): void {
    if (!isPage() || socket?.readyState === WebSocket.OPEN || socket?.readyState === WebSocket.CONNECTING) return;
    const url = getWsUrl();
    console.debug('[ensureWs] connecting to', url);
    try {
      socket = connect(url);
    } catch (error) {
      console.error('[ensureWs] WebSocket constructor threw:', error);
      scheduleReconnect();
    }
  }

  function connect(url: string): WebSocket {
    const next = new WebSocket(url);
    next.addEventListener('open', () => {
      console.debug('[ensureWs] CONNECTED');
      const mayHaveMissed = hasOpened || reconnectAttempt > 0;
      reconnectAttempt = 0;
      hasOpened = true;
      dispatch(mayHaveMissed ? REALTIME_RECONNECTED_EVENT : REALTIME_CONNECTED_EVENT, { timestamp: Date.now() });
    });
    next.addEventListener('message', ({ data }) => receive(String(data)));
    // A desktop's window is never pinged.
    if (isWebUiBrowserMode()) watchLine(next, () => replace(next));
    next.addEventListener('error', (event) => {
      console.debug('[ensureWs] ERROR', event);
      next.close();
    });
    next.addEventListener('close', ({ code, reason }) => {
      console.debug(`[ensureWs] CLOSED code=${code} reason=${reason}`);
      if (socket === next) socket = undefined;
      // A desktop window has no session to renew; if it gave up here, its chats would silently stand still.
      if (code === SOCKET_UNAUTHORIZED_CODE && isWebUiBrowserMode()) void returnToSession();
      else scheduleReconnect();
    });
    return next;
  }

  /**
   * For a browser that has come to another network: its socket may call itself open and be dead. The goodbye of a dead
   * line takes its time, and nothing waits for it.
   */
  function renewWs(): void {
    if (isWebUiBrowserMode() && socket?.readyState === WebSocket.OPEN) {
      const former = socket;
      socket = undefined;
      former.close();
    }
    ensureWs();
  }

  function replace(lost: WebSocket): void {
    if (socket !== lost) return;
    renewWs();
    dispatch(REALTIME_LOST_EVENT, undefined);
  }

  /** For a browser that has lost its network, which a socket notices late. A server on the same machine still answers. */
  function doubtWs(): void {
    if (socket) replace(socket);
  }

  function scheduleReconnect(): void {
    if (reconnectTimer !== undefined) return;
    if (reconnectAttempt === ATTEMPTS_BEFORE_LOST) dispatch(REALTIME_LOST_EVENT, undefined);
    const delayMs = Math.min(FIRST_RECONNECT_DELAY_MS * 2 ** reconnectAttempt++, MAX_RECONNECT_DELAY_MS);
    reconnectTimer = setTimeout(() => {
      reconnectTimer = undefined;
      ensureWs();
    }, delayMs);
  }

  async function returnToSession(): Promise<void> {
    const state = await renewSession();
    if (state === 'unreachable') scheduleReconnect();
    if (state !== 'renewed') return;
    reconnectAttempt = 0;
    ensureWs();
  }

  function receive(text: string): void {
    const frame = parseJson(text);
    if (!isRecord(frame)) return;
    const name = frame.name ?? frame.event;
    if (typeof name !== 'string') return;
    const payload = 'data' in frame ? frame.data : frame.payload;
    if (!UNLOGGED_EVENTS.has(name)) console.debug('[WS:msg]', name, previewForLog(payload, LOGGED_PAYLOAD_LENGTH));
    dispatch(name, payload);
  }

  function dispatch(name: string, payload: unknown): void {
    for (const listener of [...(listeners.get(name) ?? [])]) {
      try {
        listener(payload);
      } catch (error) {
        console.error(`[WS:msg] A listener of "${name}" failed:`, error);
      }
    }
  }

  /** Whether the frame left. Nothing is queued. */
  function wsSend(name: string, data: unknown): boolean {
    ensureWs();
    if (socket?.readyState !== WebSocket.OPEN) return false;
    try {
      socket.send(JSON.stringify({ name, data }));
      return true;
    } catch (error) {
      console.error('[wsSend] send failed:', error);
      return false;
    }
  }

  function wsMappedEmitter<Raw, Payload>(name: string, map: (raw: Raw) => Payload): BridgeEmitter<Payload> {
    return {
      on(listener) {
        ensureWs();
        const deliver = (payload: unknown) => listener(map(trustPeer(payload)));
        listeners.set(name, (listeners.get(name) ?? new Set()).add(deliver));
        return () => void listeners.get(name)?.delete(deliver);
      },
      emit() {},
    };
  }

  function wsEmitter<Payload = unknown>(name: string): BridgeEmitter<Payload> {
    return wsMappedEmitter(name, (payload: Payload) => payload);
  }

  return { ensureWs, renewWs, doubtWs, wsSend, wsEmitter, wsMappedEmitter };
}
