/*
 * Runs a small web server for one sign-in and hands the code from the browser's return to
 * waitForCode. Requests with another state get 400 and leave the wait as it is. The caller has to
 * dispose the result, which frees the port.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { isSameSecret } from '../../../base/http/caller.ts';

const ORIGIN = 'http://127.0.0.1';

/** Listens on loopback for the browser that comes back from one sign-in. */
export async function startCallback() {
  const state = randomBytes(32).toString('base64url');
  const arrival = Promise.withResolvers<URLSearchParams>();
  const server = createServer((request, response) => {
    const query = URL.parse(ORIGIN + request.url)?.searchParams;
    // Any page can send the browser here; only the sign-in that we began knows the state.
    if (!query || !isSameSecret(query.get('state') ?? '', state)) return void response.writeHead(400).end();
    // Only once the page has gone out, since the caller may then dispose the server and cut the
    // connection.
    response.once('close', () => arrival.resolve(query));
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' });
    response.end(`${query.has('code') ? '' : 'The sign-in was not completed. '}You can return to Orvel Rure now.`);
  });
  // Port 0 takes any free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();

  return {
    state,
    url: `${ORIGIN}:${typeof address === 'object' && address?.port}/callback`,
    async waitForCode(): Promise<string> {
      const query = await arrival.promise;
      const code = query.get('code');
      if (!code) throw new Error(query.get('error_description') || query.get('error') || 'The sign-in was refused');
      return code;
    },
    [Symbol.dispose]() {
      server.close();
      // Closing the server alone would leave open connections running.
      server.closeAllConnections();
    },
  };
}
