import { ignoreIfGone, type Session } from '../browser/connection.ts';

/** What pages begin with. What their scripts send is left alone: we would be told of all of an upload, at several times its size. */
const ASKED_WITH = ['Document', 'Stylesheet', 'Script', 'Image', 'Font', 'Media'] as const;

/**
 * Tells the proxies their passwords, for which this browser has nobody to ask. The first page or picture that needs one
 * is enough for the browser to know it from then on.
 */
export async function answerProxies(browser: Session, proxies: readonly URL[]): Promise<void> {
  const logins = new Map(
    proxies
      .filter(({ username }) => username)
      .map(({ origin, username, password }) => [
        origin,
        { username: decodeURIComponent(username), password: decodeURIComponent(password) },
      ]),
  );
  // Each such request now waits for our leave.
  if (logins.size === 0) return;
  const told = new Set<string>();
  browser.on('Fetch.requestPaused', ({ requestId }) => {
    void browser.send('Fetch.continueRequest', { requestId }).catch(ignoreIfGone);
  });
  browser.on('Fetch.authRequired', ({ requestId, authChallenge: { source, origin } }) => {
    // A company may lock the account of somebody who is wrong a few times.
    if (source === 'Proxy' && told.has(requestId)) logins.delete(origin);
    const login = source === 'Proxy' ? logins.get(origin) : undefined;
    if (login) told.add(requestId);
    const authChallengeResponse = login
      ? ({ response: 'ProvideCredentials', ...login } as const)
      : ({ response: 'Default' } as const);
    void browser.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(ignoreIfGone);
  });
  const patterns = ASKED_WITH.map((resourceType) => ({ urlPattern: 'http*', resourceType }));
  await browser.send('Fetch.enable', { patterns, handleAuthRequests: true });
}
