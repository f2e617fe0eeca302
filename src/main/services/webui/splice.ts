import { connect, type Socket } from 'node:net';
import { cutWhenStalled } from '../../base/http/strangers.ts';

/** What waits in each direction for a slow client. There may be hundreds of them. */
export const SPLICE_BUFFER_BYTES = 16_384;
const PEEK_LIMIT_BYTES = 4096;
const LINE_FEED = 10;
const SOCKET_REQUEST_LINE = /^GET\s+(\S+)\s+HTTP\/1\.[01]\r?$/;
const SOCKET_URL = /^\/(ws|api\/stt\/stream)(\?|$)/;

export function isSocketUrl(url = ''): boolean {
  return SOCKET_URL.test(url);
}

/** Whether the connection asks for one of the backend's sockets; nothing while its first line is incomplete. */
export function peekWsRoute(peeked: Buffer): boolean | undefined {
  const end = peeked.indexOf(LINE_FEED);
  return end < 0 ? undefined : isSocketUrl(SOCKET_REQUEST_LINE.exec(peeked.toString('latin1', 0, end))?.[1]);
}

/** Reads the first line of a new connection, and joins the connection to the port that is chosen for it. */
export function routeConnection(client: Socket, patienceMs: number, choosePort: (isSocket: boolean) => number): void {
  const drop = () => void client.destroy();
  const timer = setTimeout(drop, patienceMs);
  let peeked = Buffer.alloc(0);

  function peek(piece: Buffer): void {
    peeked = Buffer.concat([peeked, piece]);
    const isSocket = peekWsRoute(peeked);
    if (isSocket === undefined && peeked.length < PEEK_LIMIT_BYTES) return;
    clearTimeout(timer);
    client.off('data', peek).off('end', drop);
    spliceToTcpEndpoint(client, choosePort(isSocket === true), peeked);
  }

  client.on('data', peek).on('end', drop).on('error', drop);
  client.once('close', () => clearTimeout(timer));
}

function spliceToTcpEndpoint(client: Socket, port: number, peeked: Buffer): void {
  client.setNoDelay(true).setKeepAlive(true).pause();
  cutWhenStalled(client);
  const target = { host: '127.0.0.1', port, noDelay: true, keepAlive: true, highWaterMark: SPLICE_BUFFER_BYTES };
  const upstream = connect(target, () => {
    upstream.write(peeked);
    upstream.pipe(client).pipe(upstream);
  });
  upstream.on('error', () => client.destroy());
  // The last words of the upstream, such as why it closes, may still be on their way out.
  upstream.once('close', () => client.destroySoon());
  client.once('close', () => upstream.destroy());
}
