import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';
import { SOCKET_UNAUTHORIZED_CODE } from '../../../common/backend-protocol.ts';
import { AUTH_EXPIRED_FRAME } from '../../../common/bridge/protocol.ts';
import { ApiError } from '../errors.ts';
import type { Visitor } from './caller.ts';
import { type Route, route } from './route.ts';

const MAX_INCOMING_FRAME_BYTES = 1024 * 1024;
/** A stranger is only told to sign in. Nothing that he sends is kept, and the socket ends whatever he does. */
const STRANGER_LIMITS = { maxPayload: 1, closeTimeout: 1_000 };

type Serve = NonNullable<Route['serveSocket']>;

/** A route that is a WebSocket, for any caller but an anonymous one. A browser's socket ends with its session. */
export function socketRoute(path: string, serve: Serve): Route {
  const refuse = () => Promise.reject(new ApiError('BAD_REQUEST', `${path} is a WebSocket`));
  return { ...route('GET', path, {}, refuse), serveSocket: serve };
}

export async function upgradeSocket(
  { request, socket, head }: { request: IncomingMessage; socket: Duplex; head: Buffer },
  { caller, session }: Visitor,
  serve: Serve,
): Promise<void> {
  // Nobody else listens while the library loads.
  socket.on('error', () => socket.destroy());
  const { WebSocketServer } = await import('ws');
  const limits = caller === 'anonymous' ? STRANGER_LIMITS : { maxPayload: MAX_INCOMING_FRAME_BYTES };
  const server = new WebSocketServer({ noServer: true, clientTracking: false, ...limits });
  server.handleUpgrade(request, socket, head, (client) => {
    client.on('error', (error) => console.debug('[http] A socket failed:', error.message));
    if (caller === 'anonymous') return dismiss(client);
    serve(client, caller);
    if (session)
      client.once(
        'close',
        session.watch(() => dismiss(client)),
      );
  });
}

/** A page cannot read the status of a refused handshake, only frames and a close code. */
function dismiss(client: WebSocket): void {
  if (client.readyState === client.OPEN) client.send(JSON.stringify({ name: AUTH_EXPIRED_FRAME }));
  client.close(SOCKET_UNAUTHORIZED_CODE, 'Authentication is required');
}
