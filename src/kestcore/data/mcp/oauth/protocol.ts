/*
 * Signs in to an MCP server through the browser with OAuth, renews the tokens and revokes them.
 * signIn passes twice through the library's auth: the first pass registers a client and opens the
 * browser, the second swaps the code from the callback for tokens. Between them the provider keeps
 * discovery, client and verifier in local variables, and a Grant is returned only when its parts
 * are all there. renew and revoke work from such a Grant. Requests go through createFetch, which
 * checks the address and limits time and size.
 */
import {
  auth,
  discoverOAuthServerInfo,
  extractWWWAuthenticateParams,
  type OAuthClientProvider,
  refreshAuthorization,
  selectClientAuthMethod,
} from '@modelcontextprotocol/sdk/client/auth.js';
import {
  InvalidClientError,
  InvalidGrantError,
  OAuthError,
  UnauthorizedClientError,
} from '@modelcontextprotocol/sdk/server/auth/errors.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { APP_DISPLAY_NAME } from '../../../../common/backend-client/brand.ts';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { errorMessage } from '../../../../common/values.ts';
import { untilAborted } from '../../../base/waiting.ts';
import { startCallback } from './callback.ts';
import type { Grant } from './store.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const RENEWAL_SCOPE = 'offline_access';
const TOKEN_ADVICE =
  'This server lets only programs sign in that it knows. Edit it and enter an access token instead: "headers": { "Authorization": "Bearer …" }';
/**
 * URL.hostname keeps the brackets of an IPv6 address, so they belong here too.
 */
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The whole sign-in. Each registers a client anew, since a registration is bound to the port of its callback. */
export async function signIn(serverUrl: string, openBrowser: (url: string) => Promise<void>, signal: AbortSignal) {
  // Started first, since the registration needs its port; using closes it on every way out, also
  // after an error.
  using callback = await startCallback();
  const fetchFn = createFetch(signal);
  const found: Partial<Grant> = {};
  let verifier = '';
  const provider: OAuthClientProvider = {
    redirectUrl: callback.url,
    clientMetadata: {
      client_name: APP_DISPLAY_NAME,
      redirect_uris: [callback.url],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => callback.state,
    discoveryState: () => found.discovery,
    saveDiscoveryState: (discovery) => void Object.assign(found, { discovery }),
    clientInformation: () => found.client,
    saveClientInformation: (client) => void Object.assign(found, { client }),
    // With no tokens to show, the library starts a new authorization instead of a renewal.
    tokens: () => undefined,
    saveTokens: (tokens) => void Object.assign(found, { tokens }),
    codeVerifier: () => verifier,
    saveCodeVerifier(value) {
      verifier = value;
    },
    redirectToAuthorization: (url) => openBrowser(requireSecure(url).href),
  };

  const challenge = await readChallenge(serverUrl, fetchFn);
  const { authorizationServerUrl, ...described } = await discoverOAuthServerInfo(serverUrl, { ...challenge, fetchFn });
  const { authorizationServerMetadata, resourceMetadata } = described;
  // auth asks for this through discoveryState, so both passes work with the same authorization
  // server.
  found.discovery = { authorizationServerUrl, ...described };
  // The scope named in the refusal wins, then the resource's own list.
  const wanted = challenge.scope?.split(' ') ?? resourceMetadata?.scopes_supported ?? [];
  // Many services give a token that can be renewed only to who asks for this.
  const isRenewalOffered = authorizationServerMetadata?.scopes_supported?.includes(RENEWAL_SCOPE);
  // A wanted "read" becomes "read offline_access", and the set keeps a scope from being named
  // twice. With nothing wanted nothing is added, as the renewal scope would then be the only one
  // asked for.
  const scopes = new Set(wanted.length > 0 && isRenewalOffered ? [...wanted, RENEWAL_SCOPE] : wanted);
  const options = { serverUrl, fetchFn, ...challenge, scope: [...scopes].join(' ') || undefined };
  try {
    await auth(provider, options);
  } catch (error) {
    const isUnwelcome = error instanceof OAuthError || errorMessage(error).includes('dynamic client registration');
    // Once a client is registered, the refusal has another reason, for which an access token is no
    // advice.
    if (found.client || !isUnwelcome) throw error;
    // Without a cause, since people are told the innermost one.
    throw new Error(`${errorMessage(error)}. ${TOKEN_ADVICE}`);
  }
  // This pass needs the verifier that the first one saved. The wait ends with a code, a refusal or
  // the signal.
  await auth(provider, { ...options, authorizationCode: await untilAborted(callback.waitForCode(), signal) });
  const { discovery, client, tokens } = found;
  if (!discovery || !client || !tokens) throw new Error('The server gave no token');
  // Tokens state their lifetime in seconds, so the moment of issue has to be kept beside them.
  return { discovery, client, tokens, issuedAt: Date.now() } satisfies Grant;
}

/** Nothing when the server has withdrawn the grant. Throws when it could not be asked. */
export async function renew(grant: Grant, refreshToken: string): Promise<Grant | undefined> {
  const { authorizationServerUrl, authorizationServerMetadata: metadata, resourceMetadata } = grant.discovery;
  try {
    const tokens = await refreshAuthorization(authorizationServerUrl, {
      metadata,
      clientInformation: grant.client,
      refreshToken,
      resource: resourceMetadata?.resource,
      fetchFn: createFetch(),
    });
    return { ...grant, tokens, issuedAt: Date.now() };
  } catch (error) {
    // These three say that the grant or its client is no longer accepted. Anything else, such as a
    // timeout, is thrown, so that a grant that may still be good is not taken for lost.
    if ([InvalidGrantError, InvalidClientError, UnauthorizedClientError].some((kind) => error instanceof kind)) return;
    throw error;
  }
}

/** Does nothing where the server offers no revocation. */
export async function revoke({ discovery, client, tokens }: Grant): Promise<void> {
  const metadata = discovery.authorizationServerMetadata;
  const endpoint = metadata && 'revocation_endpoint' in metadata ? metadata.revocation_endpoint : undefined;
  if (typeof endpoint !== 'string') return;
  const { client_id, client_secret = '' } = client;
  const method = selectClientAuthMethod(client, metadata?.token_endpoint_auth_methods_supported ?? []);
  // The refresh token goes first, since it could fetch new access tokens if it lived on.
  const body = new URLSearchParams({ token: tokens.refresh_token ?? tokens.access_token, client_id });
  const headers = new Headers();
  // With the method none, the client_id in the body is all that names the client.
  if (method === 'client_secret_post') body.set('client_secret', client_secret);
  if (method === 'client_secret_basic') headers.set('authorization', `Basic ${btoa(`${client_id}:${client_secret}`)}`);
  // A redirect would lead to an address that requireSecure has not checked, so it counts as a
  // failure.
  const response = await createFetch()(endpoint, { method: 'POST', headers, body, redirect: 'error' });
  // Nobody reads the body, and cancelling it frees the connection.
  await response.body?.cancel();
  if (!response.ok) throw new Error(`The server answered ${response.status}`);
}

/** A server's refusal may say where its sign-in is described, and which scope it wants. */
async function readChallenge(serverUrl: string, fetchFn: FetchLike) {
  // GET is tried only when POST brought no 401. If neither does, the empty result lets discovery
  // start without hints.
  for (const method of ['POST', 'GET']) {
    const response = await fetchFn(serverUrl, { method, headers: { accept: 'application/json, text/event-stream' } });
    await response.body?.cancel();
    if (response.status === 401) return extractWWWAuthenticateParams(response);
  }
  return {};
}

/**
 * The 15 seconds are counted anew for each request, so the user may take longer in the browser. A
 * given signal can end a request earlier.
 */
function createFetch(signal?: AbortSignal): FetchLike {
  return async (url, init) =>
    limitAnswers()(requireSecure(new URL(url)), {
      ...init,
      signal: AbortSignal.any([AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(signal ? [signal] : [])]),
    });
}

/** The server names these addresses. Tokens must not travel in the clear, and the opener would also start programs. */
function requireSecure(url: URL): URL {
  // Plain HTTP passes on localhost; on another host, or with a scheme such as file, the address is
  // refused.
  if (url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname))) return url;
  throw new Error(`A sign-in needs HTTPS, which ${url.protocol}//${url.host} does not use`);
}
