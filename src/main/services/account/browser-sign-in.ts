import { hash } from 'node:crypto';
import { createToken, isSameToken, startLoopbackServer } from '../../base/http/server.ts';

const PATIENCE_MS = 10 * 60_000;

/**
 * Waits for the system's browser to come back from the service's sign-in page with a one-time code. The code is of no
 * use without the verifier, which never leaves the host before it is redeemed.
 */
export async function startBrowserSignIn(redeem: (proof: { code: string; code_verifier: string }) => Promise<boolean>) {
  const state = createToken();
  const code_verifier = createToken();

  const server = await startLoopbackServer('[Orvel]', async (request, response) => {
    const query = new URL(request.url ?? '', 'http://127.0.0.1').searchParams;
    const code = query.get('code');
    if (!code || !isSameToken(query.get('state') ?? '', state)) return response.writeHead(400).end();
    const isSignedIn = await redeem({ code, code_verifier });
    const text = isSignedIn ? 'You are signed in. Return to Orvel Rure.' : 'The sign-in failed. Return to Orvel Rure.';
    return response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(text, () => void stop());
  });
  const timer = setTimeout(stop, PATIENCE_MS).unref();

  function stop(): Promise<void> {
    clearTimeout(timer);
    return server.stop();
  }

  const code_challenge = hash('sha256', code_verifier, 'base64url');
  return { query: { redirect_uri: `${server.origin}/callback`, state, code_challenge }, stop };
}
