import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Server, Socket } from 'node:net';

/** Listens, on a free port of loopback unless told otherwise. `stop` also ends every open connection. */
export async function listen(server: Server, port = 0, host = '127.0.0.1') {
  // An HTTP server forgets a connection once it is upgraded.
  const sockets = new Set<Socket>();
  server.on('connection', (socket) => sockets.add(socket.once('close', () => sockets.delete(socket))));

  await once(server.listen(port, host), 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('internal HTTP server failed to bind to a port');

  function stop(): Promise<void> {
    return new Promise((resolve) => {
      server.close(() => resolve());
      for (const socket of sockets) socket.destroy();
    });
  }
  return { port: address.port, stop };
}

export function getPath(request: IncomingMessage): string {
  return request.url?.split('?', 1)[0] ?? '';
}
