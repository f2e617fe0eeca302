import type { WebSocket } from 'ws';
import {
  answerEventName,
  type BridgeEvent,
  isBridgeEvent,
  isProviderRequest,
  LISTEN_TO_FRAME,
  PING_FRAME,
  REMOTE_FAILURE_ANSWER,
  requestedProvider,
  UNRECOVERABLE_ERROR_FRAME,
} from '../../../common/bridge/protocol.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { socketRoute } from '../http/socket.ts';
import type { Broadcast } from './events.ts';
import { type OpenTopic, serveTopic } from './topic.ts';

// A window that falls this far behind is cut off: it reconnects and reloads, and our memory stays bounded.
const MAX_BACKLOG_BYTES = 32 * 1024 * 1024;
const PING_INTERVAL_MS = 30_000;
const TRY_AGAIN_CODE = 1013;

export function createRealtimeHub() {
  /** With the names of the only events that it wants; without them it gets all. */
  const clients = new Map<WebSocket, ReadonlySet<unknown> | undefined>();
  const browsers = new Set<WebSocket>();
  const topics = new Map<string, OpenTopic>();

  const route = socketRoute('/ws', (client, caller) => {
    clients.set(client, undefined);
    listen(client);
    if (caller === 'browser') attendBrowser(client);
  });

  /** A phone that leaves the network says no goodbye, and a proxy cuts a line that is silent. */
  function attendBrowser(client: WebSocket): void {
    let hasAnswered = true;
    client.on('pong', () => {
      hasAnswered = true;
    });
    const timer = setInterval(() => {
      if (!hasAnswered) return client.terminate();
      hasAnswered = false;
      client.ping();
      send(client, JSON.stringify({ name: PING_FRAME, data: { timestamp: Date.now() } }));
    }, PING_INTERVAL_MS).unref();
    browsers.add(client);
    client.once('close', () => {
      clearInterval(timer);
      browsers.delete(client);
    });
  }

  function listen(client: WebSocket): void {
    const closed = new AbortController();
    const receivers = new Map<string, ReturnType<typeof serveTopic>>();
    client.on('message', (text) => {
      // A client that was dismissed may ignore the close and talk on.
      if (client.readyState !== client.OPEN) return;
      const frame = parseJson(String(text));
      if (!isRecord(frame) || typeof frame.name !== 'string') return;
      const { name } = frame;
      if (name === LISTEN_TO_FRAME) {
        clients.set(client, new Set(Array.isArray(frame.data) ? frame.data : []));
        return;
      }
      const open = topics.get(name);
      if (!open) return refuseHostCall(client, frame);
      const receive =
        receivers.get(name) ?? serveTopic(open, (data) => send(client, JSON.stringify({ name, data })), closed.signal);
      receivers.set(name, receive);
      void receive(frame.data);
    });
    client.once('close', () => {
      clients.delete(client);
      closed.abort();
    });
  }

  /** Lets each socket make JSON-RPC calls in frames of this name. */
  function addTopic(name: string, open: OpenTopic): void {
    topics.set(name, open);
  }

  const broadcast: Broadcast = (name, data) => {
    const listeners = [...clients].filter(([, names]) => names?.has(name) ?? true);
    if (listeners.length === 0) return 0;
    const frame = JSON.stringify({ name, data });
    for (const [client] of listeners) send(client, frame);
    return listeners.length;
  };

  /** An event of the host, which has no line of its own to browsers. */
  function tellBrowsers(event: BridgeEvent): void {
    for (const client of browsers) send(client, JSON.stringify(event));
  }

  function stop(): void {
    for (const client of clients.keys()) client.close(1001, 'The backend is stopping');
  }

  return { route, addTopic, broadcast, tellBrowsers, stop };
}

function send(client: WebSocket, frame: string): void {
  if (client.readyState !== client.OPEN) return;
  const isFarBehind = client.bufferedAmount > MAX_BACKLOG_BYTES;
  client.send(isFarBehind ? JSON.stringify({ name: UNRECOVERABLE_ERROR_FRAME }) : frame);
  if (isFarBehind) client.close(TRY_AGAIN_CODE, 'Too far behind');
}

/** A page in a browser sends us its calls to the host, which it has none of. Unanswered, they would wait for ever. */
function refuseHostCall(client: WebSocket, frame: unknown): void {
  if (!isBridgeEvent(frame) || !isProviderRequest(frame.data)) return;
  const provider = requestedProvider(frame.name);
  if (provider === undefined) return;
  const data = provider === 'app.get-path' ? '' : { ...REMOTE_FAILURE_ANSWER, code: 'unavailable' };
  client.send(JSON.stringify({ name: answerEventName(provider, frame.data.id), data }));
}
