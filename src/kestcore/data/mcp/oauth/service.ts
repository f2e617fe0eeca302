import type { McpTransport } from '../../../../common/records/mcp.ts';
import { errorMessage } from '../../../../common/values.ts';
import type { Database } from '../../../base/database/database.ts';
import type { Secrets } from '../../../base/secrets/service.ts';
import { startPatience } from '../../../base/waiting.ts';
import { maskAddress } from '../secret-fields.ts';
import { createGrantStore, type Grant } from './store.ts';

const SIGN_IN_LIMIT_MS = 5 * 60_000;

const loadProtocol = () => import('./protocol.ts');

export type McpSignIns = ReturnType<typeof createMcpSignIns>;

/** The OAuth sign-ins to MCP servers. A token leaves here only as a header for the server that it was given for. */
export function createMcpSignIns(database: Database, secrets: Secrets, openBrowser: (url: string) => Promise<void>) {
  const store = createGrantStore(database, secrets);
  const renewals = new Map<string, Promise<void>>();
  const attempts = new Map<string, AbortController>();

  async function login(url: string, callerGone: AbortSignal): Promise<void> {
    const address = grantAddressOf(url);
    const attempt = new AbortController();
    attempts.get(address)?.abort(new Error('Another sign-in has begun'));
    attempts.set(address, attempt);
    const giveUp = () => attempt.abort(new Error('The sign-in was not finished in time'));
    using _patience = startPatience(SIGN_IN_LIMIT_MS, giveUp);
    try {
      const { signIn } = await loadProtocol();
      store.save(address, await signIn(url, openBrowser, AbortSignal.any([attempt.signal, callerGone])));
    } finally {
      if (attempts.get(address) === attempt) attempts.delete(address);
    }
  }

  async function logout(url: string): Promise<void> {
    const address = grantAddressOf(url);
    const grant = store.find(address);
    attempts.get(address)?.abort(new Error('The sign-in was given up'));
    store.remove(address);
    if (!grant) return;
    await (await loadProtocol())
      .revoke(grant)
      .catch((error: unknown) => console.warn(`[mcp] The token of ${address} was not revoked: ${errorMessage(error)}`));
  }

  /** One at a time: a refresh token may be good for a single use. */
  function renew(address: string): Promise<void> {
    const renewal = renewals.get(address) ?? renewNow(address).finally(() => renewals.delete(address));
    renewals.set(address, renewal);
    return renewal;
  }

  async function renewNow(address: string): Promise<void> {
    const grant = store.find(address);
    if (!grant?.tokens.refresh_token) return;
    try {
      const renewed = await (await loadProtocol()).renew(grant, grant.tokens.refresh_token);
      const hasChangedMeanwhile = store.find(address)?.tokens.access_token !== grant.tokens.access_token;
      if (hasChangedMeanwhile) return;
      store.save(address, renewed ?? { ...grant, tokens: { ...grant.tokens, refresh_token: undefined } });
    } catch (error) {
      console.warn(`[mcp] The token of ${address} was not renewed: ${errorMessage(error)}`);
    }
  }

  /** The transport with the server's token, when there is one. `isStale` renews it whatever its age. */
  async function authorize(transport: McpTransport, isStale = false): Promise<McpTransport> {
    if (transport.type === 'stdio') return transport;
    const address = grantAddressOf(transport.url);
    const grant = store.find(address);
    if (grant && (isStale || isDueForRenewal(grant))) await renew(address);
    const token = store.find(address)?.tokens.access_token;
    if (!token || !isSignedIn(transport.url)) return transport;
    const others = Object.entries(transport.headers ?? {}).filter(([name]) => name.toLowerCase() !== 'authorization');
    return { ...transport, headers: { ...Object.fromEntries(others), Authorization: `Bearer ${token}` } };
  }

  function isSignedIn(url: string): boolean {
    const grant = store.find(grantAddressOf(url));
    return grant !== undefined && (grant.tokens.refresh_token !== undefined || ageOf(grant) < lifetimeOf(grant));
  }

  /** The user was signed in once, and has not signed out. */
  const hasEnded = (url: string) => store.find(grantAddressOf(url)) !== undefined && !isSignedIn(url);

  return { login, logout, authorize, isSignedIn, hasEnded, list: () => store.listAddresses().filter(isSignedIn) };
}

/** The same for an address and for what windows know of it, in which secrets are masked. */
export function grantAddressOf(url: string): string {
  const parsed = URL.parse(maskAddress(url));
  return parsed ? parsed.origin + parsed.pathname : '';
}

/** An agent keeps the token that a turn began with, so at least half of its life must be left. */
function isDueForRenewal(grant: Grant): boolean {
  return ageOf(grant) >= lifetimeOf(grant) / 2;
}

function ageOf({ issuedAt }: Grant): number {
  return Date.now() - issuedAt;
}

function lifetimeOf({ tokens }: Grant): number {
  return (tokens.expires_in ?? Number.POSITIVE_INFINITY) * 1_000;
}
