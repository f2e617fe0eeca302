import { renewSession } from '../../../common/backend-client/session.ts';
import { watchLine } from '../../../common/backend-client/watch-line.ts';
import { DEFAULT_WEBUI_PORT } from '../../../common/backend-protocol.ts';
import {
  AUTH_EXPIRED_FRAME,
  type BridgeEvent,
  isBridgeEvent,
  LISTEN_TO_FRAME,
  PING_FRAME,
  PONG_FRAME,
  UNRECOVERABLE_ERROR_FRAME,
} from '../../../common/bridge/protocol.ts';
import { parseJson } from '../../../common/values.ts';
import { updateAuth } from '../auth/session.ts';

const RECONNECT_BASE_DELAY_MS = 500;
const RECONNECT_MAX_DELAY_MS = 8000;
const STABLE_CONNECTION_MS = 5000;
const LOGIN_DELAY_MS = 1000;
const MAX_QUEUED_FRAMES = 200;

/** A socket to the page's own server that keeps itself open, and holds frames back while it is not. */
export function createBridgeSocket(deliver: (event: BridgeEvent) => void) {
  let socket: WebSocket | undefined;
  let queue: string[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let delayMs = RECONNECT_BASE_DELAY_MS;
  let mayReconnect = true;

  function connect(): void {
    if (socket?.readyState === WebSocket.OPEN || socket?.readyState === WebSocket.CONNECTING) return;
    try {
      socket = open();
    } catch (error) {
      console.warn('[WebSocket] Could not connect:', error);
      scheduleReconnect();
    }
  }

  function open(): WebSocket {
    const next = new WebSocket(socketAddress());
    let openedAtMs: number | undefined;
    next.addEventListener('open', () => {
      openedAtMs = Date.now();
      // What the backend tells comes on the page's other socket.
      next.send(JSON.stringify({ name: LISTEN_TO_FRAME, data: [] }));
      for (const frame of queue.splice(0)) next.send(frame);
    });
    next.addEventListener('message', ({ data }) => {
      const event = parseJson(String(data));
      if (isBridgeEvent(event)) receive(event, next);
    });
    next.addEventListener('error', () => next.close());
    watchLine(next, () => {
      if (socket !== next) return;
      socket = undefined;
      next.close();
      ensureConnection();
    });
    next.addEventListener('close', () => {
      if (socket === next) socket = undefined;
      if (openedAtMs === undefined) void checkSession();
      else if (Date.now() - openedAtMs >= STABLE_CONNECTION_MS) delayMs = RECONNECT_BASE_DELAY_MS;
      scheduleReconnect();
    });
    return next;
  }

  function receive(event: BridgeEvent, source: WebSocket): void {
    switch (event.name) {
      case PING_FRAME:
        source.send(JSON.stringify({ name: PONG_FRAME, data: { timestamp: Date.now() } }));
        break;
      case AUTH_EXPIRED_FRAME:
        console.warn('[WebSocket] Authentication expired, attempting silent refresh');
        mayReconnect = false;
        cancelTimer();
        source.close();
        void renewSession().then((state) => (state === 'ended' ? leave() : reconnect()));
        break;
      case UNRECOVERABLE_ERROR_FRAME:
        console.warn('[WebSocket] Unrecoverable realtime error, reconnecting');
        source.close();
        deliver(event);
        break;
      default:
        deliver(event);
    }
  }

  /** A page never learns why a socket is refused. The server may be away, or the session may have ended. */
  async function checkSession(): Promise<void> {
    if (!mayReconnect || (await renewSession()) !== 'ended' || socket?.readyState === WebSocket.OPEN) return;
    mayReconnect = false;
    cancelTimer();
    leave();
  }

  function leave(): void {
    // A sign-in has come in between.
    if (mayReconnect) return;
    // What this session left unsent must not go out under the next one.
    queue = [];
    if (location.pathname === '/login' || location.hash.includes('/login')) return;
    // The router leads to the login. A change of the address would be a step that an open form holds up.
    timer = setTimeout(updateAuth, LOGIN_DELAY_MS, { status: 'unauthenticated', user: null });
  }

  function scheduleReconnect(): void {
    if (timer !== undefined || !mayReconnect) return;
    timer = setTimeout(() => {
      timer = undefined;
      delayMs = Math.min(delayMs * 2, RECONNECT_MAX_DELAY_MS);
      connect();
    }, delayMs);
  }

  function cancelTimer(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  /** Connects unless a wait is running or the session has ended. */
  function ensureConnection(): void {
    if (mayReconnect && timer === undefined) connect();
  }

  /** Connects at once, as after a sign-in. */
  function reconnect(): void {
    mayReconnect = true;
    delayMs = RECONNECT_BASE_DELAY_MS;
    cancelTimer();
    connect();
  }

  function send(event: BridgeEvent): void {
    const frame = JSON.stringify(event);
    ensureConnection();
    if (socket?.readyState === WebSocket.OPEN) socket.send(frame);
    else queue = [...queue, frame].slice(-MAX_QUEUED_FRAMES);
  }

  return { send, ensureConnection, reconnect };
}

function socketAddress(): string {
  const host = location.host || `${location.hostname}:${DEFAULT_WEBUI_PORT}`;
  return `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${host}/ws`;
}
