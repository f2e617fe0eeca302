import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { McpConnectionTest, McpServer, McpServerRef, McpTransport } from '../../../common/records/mcp.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { createListeners } from '../../base/listeners.ts';
import { followMasks } from '../../base/secrets/inline-secrets.ts';
import { isMasked, maskVariables, openVariables, type Secrets, sealVariables } from '../../base/secrets/service.ts';
import { testConnection } from './connection-test.ts';
import { grantAddressOf, type McpSignIns } from './oauth/service.ts';
import { findPlaceholder } from './placeholders.ts';
import type { McpServerDraft } from './schemas.ts';
import {
  describeMcpFailure,
  maskConfiguration,
  secretsOf,
  secretsOfConfiguration,
  unmaskConfiguration,
  withSecrets,
} from './secret-fields.ts';
import { createMcpStore, type StoredServer } from './store.ts';

export { connectMcpServer, httpStatusOf, isSignInRefused, type McpTool } from './client.ts';
export { mcpServerRefSchema } from './schemas.ts';
export { describeMcpFailure } from './secret-fields.ts';

const UNTESTED = { last_test_status: undefined, last_connected: undefined, tools: undefined };

export interface McpChoice {
  /**
   * Without a list, all enabled servers are taken. One that is named is taken though disabled: no page has a switch
   * for it, so choosing it is how the user switches it on.
   */
  ids?: readonly string[];
  /** Their names, by which one that was deleted and added again is known. */
  names?: readonly string[];
  /** Servers that a window sent whole. One that is also stored is taken from the store, since windows see masks. */
  refs?: readonly McpServerRef[];
}

export interface McpService {
  /** With their secrets in the clear: for starting an agent, never for an answer or a log. */
  forSession(choice?: McpChoice): McpServerRef[];
  /** Ready to be used: with the token of the user's sign-in as a header, or with our Node.js, where it needs them. */
  authorize(ref: McpServerRef): Promise<McpServerRef>;
  /**
   * A check also renews a sign-in that the server no longer takes, where that is possible. With `wasRefused` the server
   * wanted one from `ref` as it is, perhaps only for a call: some list their tools to anybody.
   */
  test(ref: McpServerRef, callerGone: AbortSignal, wasRefused?: boolean): Promise<McpConnectionTest>;
  /** Whether the server lacks a sign-in, as far as is known without asking it. */
  lacksSignIn(id: string): boolean;
  /** When a check last reached it. */
  foundUpAtMs(id: string): number | undefined;
  onRemoved(listener: (id: string) => unknown): () => void;
}

export type McpServers = ReturnType<typeof createMcpService>;

/** The user's MCP servers. What it answers is masked, but for `listInClear`, `revealConfiguration` and `forSession`. */
export function createMcpService(
  database: Database,
  secrets: Secrets,
  signIns: McpSignIns,
  provideNode = async ({ transport }: Pick<McpServerRef, 'id' | 'transport'>) => transport,
) {
  const store = createMcpStore(database);
  const removals = createListeners<string>('the removal of an MCP server');
  const runningTests = new Map<AbortController, string>();

  function describe({ sealed: _sealed, ...server }: StoredServer): McpServer {
    return isSignedOut(server) ? { ...server, last_test_status: 'disconnected' } : server;
  }

  function isSignedOut({ transport, last_test_status }: Pick<McpServer, 'transport' | 'last_test_status'>): boolean {
    if (transport.type === 'stdio' || signIns.isSignedIn(transport.url)) return false;
    return last_test_status === 'disconnected' || signIns.hasEnded(transport.url);
  }

  function describeInClear({ sealed, ...server }: StoredServer): McpServer {
    const values = openValues(server.name, sealed);
    const transport = withSecrets(server.transport, values);
    return { ...server, transport, original_json: unmaskConfiguration(server.original_json, values) };
  }

  function openValues(name: string, sealed: StoredServer['sealed']): Record<string, string> {
    try {
      return openVariables(secrets, sealed);
    } catch (cause) {
      // Without the name, one would look for it among the keys of models.
      const message = `What is saved for the MCP server "${name}" can no longer be read. Enter its keys again, or switch it off.`;
      throw new ApiError('BAD_REQUEST', message, { cause });
    }
  }

  function seal(transport: McpTransport, configuration: string, former?: StoredServer) {
    const values = { ...secretsOfConfiguration(configuration), ...secretsOf(transport) };
    const sealed = sealVariables(secrets, values, former && followMasks(values, former.sealed));
    const original_json = maskConfiguration(configuration);
    return { transport: withSecrets(transport, maskVariables(sealed)), original_json, sealed };
  }

  function requireServer(id: string): StoredServer {
    const server = store.find(id);
    if (!server) throw new ApiError('NOT_FOUND', 'There is no such MCP server');
    return server;
  }

  function save(server: StoredServer): McpServer {
    const namesake = store.findByName(server.name);
    if (namesake && namesake.id !== server.id) {
      throw new ApiError('CONFLICT', `An MCP server named "${server.name}" already exists`);
    }
    store.save(server);
    return describe(server);
  }

  /** A server of the user's never replaces a built-in one, nor the other way round. */
  function mayTakeName({ name, builtin = false }: McpServerDraft): boolean {
    return (store.findByName(name)?.builtin ?? builtin) === builtin;
  }

  /**
   * Refuses a name that is taken, since the keys of the server that has it could not be brought back. Once the user has
   * agreed, and for built-in servers, it takes the place and the id of that one, but none of its secrets.
   */
  function create(draft: McpServerDraft, { mayReplace = draft.builtin } = {}): McpServer {
    const { transport, original_json = '{}', builtin = false, enabled, ...fields } = draft;
    refusePlaceholder(draft.name, transport);
    const former = mayReplace && mayTakeName(draft) ? store.findByName(draft.name) : undefined;
    const now = Date.now();
    return save({
      id: former?.id ?? randomUUID(),
      enabled: enabled ?? former?.enabled ?? true,
      builtin,
      ...fields,
      ...seal(transport, original_json),
      created_at: former?.created_at ?? now,
      updated_at: now,
    });
  }

  /** Changes the fields that are given. A masked value keeps the stored one. */
  function update(id: string, { transport, original_json, ...changes }: Partial<McpServerDraft>): McpServer {
    const former = requireServer(id);
    if (transport) refusePlaceholder(former.name, transport);
    const launch = seal(transport ?? former.transport, original_json ?? former.original_json, former);
    const next = { ...former, ...changes, ...launch, updated_at: Date.now() };
    return save({ ...next, ...(!hasSameTransport(next, former) && UNTESTED) });
  }

  function toggle(id: string): McpServer {
    const server = requireServer(id);
    return save({ ...server, enabled: !server.enabled, updated_at: Date.now() });
  }

  /** All or none, except that one with a built-in server's name is passed over. */
  function importAll(drafts: McpServerDraft[]): McpServer[] {
    return store.transaction(() => drafts.flatMap((draft) => (mayTakeName(draft) ? create(draft) : [])));
  }

  async function remove(id: string): Promise<void> {
    const { transport } = requireServer(id);
    store.remove(id);
    for (const [running, serverId] of runningTests) if (serverId === id) running.abort();
    await removals.tell(id);
    if (transport.type === 'stdio') return;
    const addresses = store.list().map((other) => 'url' in other.transport && grantAddressOf(other.transport.url));
    if (!addresses.includes(grantAddressOf(transport.url))) await signIns.logout(transport.url);
  }

  function forSession({ ids, names = [], refs = [] }: McpChoice = {}): McpServerRef[] {
    const all = store.list();
    const successors = ids?.every((id) => all.some((server) => server.id === id)) ? [] : names;
    const stored = all
      .filter(
        ({ id, name, enabled }) =>
          (ids?.includes(id) ?? enabled) || successors.includes(name) || refs.some((ref) => ref.id === id),
      )
      .map(describeInClear);
    const unstored = refs.filter((ref) => !stored.some(({ id, name }) => id === ref.id || name === ref.name));
    // Masks tell of a stored server that has been deleted since.
    const usable = unstored.filter((ref) => !Object.values(secretsOf(ref.transport)).some(isMasked));
    return [...stored, ...usable].map(({ id, name, transport }) => ({ id, name, transport }));
  }

  /** A stored server is tested as it is stored, so that its secrets go to no other address than its own. */
  async function test(
    { id, transport }: McpServerRef,
    callerGone: AbortSignal,
    wasRefused = false,
  ): Promise<McpConnectionTest> {
    const stored = store.find(id);
    const running = new AbortController();
    const signal = AbortSignal.any([callerGone, running.signal]);
    runningTests.set(running, id);
    try {
      const result = await testSignedIn(
        await provideNode(stored ? describeInClear(stored) : { id, transport }),
        signal,
        wasRefused ? transport : undefined,
      );
      const current = store.find(id);
      if (stored && current && !signal.aborted && hasSameTransport(stored, current)) {
        store.save({ ...current, ...outcomeOf(result), updated_at: Date.now() });
      }
      return result;
    } finally {
      runningTests.delete(running);
    }
  }

  async function testSignedIn(
    transport: McpTransport,
    signal: AbortSignal,
    refused?: McpTransport,
  ): Promise<McpConnectionTest> {
    const check = async (authorized: McpTransport) =>
      isDeepStrictEqual(authorized, refused)
        ? { success: false, needs_auth: true }
        : testConnection(authorized, signal);

    const first = await check(await signIns.authorize(transport));
    if (transport.type === 'stdio') return first;
    // The server has let us in with a key of the user's, or without any.
    if (first.success && signIns.hasEnded(transport.url)) await signIns.logout(transport.url);
    if (!first.needs_auth || !signIns.isSignedIn(transport.url)) return first;
    const second = await check(await signIns.authorize(transport, true));
    // A token that the server no longer takes would keep windows from offering a new sign-in.
    if (second.needs_auth) await signIns.logout(transport.url);
    return second;
  }

  /** `url` is the one that windows know, in which secrets are masked. */
  async function login(url: string, signal: AbortSignal): Promise<{ success: boolean; error?: string }> {
    const stored = store.list().find(({ transport }) => 'url' in transport && transport.url === url);
    const transport: McpTransport = stored ? describeInClear(stored).transport : { type: 'http', url };
    try {
      await signIns.login('url' in transport ? transport.url : url, signal);
      return { success: true };
    } catch (error) {
      return { success: false, error: describeMcpFailure(error, transport) };
    }
  }

  function isReadable({ sealed }: StoredServer): boolean {
    try {
      openVariables(secrets, sealed);
      return true;
    } catch {
      // The key file that sealed the secrets is lost. They are entered anew.
      return false;
    }
  }

  function hasSameTransport(one: StoredServer, other: StoredServer): boolean {
    if (!isDeepStrictEqual(one.transport, other.transport) || !isReadable(one) || !isReadable(other)) return false;
    return isDeepStrictEqual(openVariables(secrets, one.sealed), openVariables(secrets, other.sealed));
  }

  return {
    test,
    list: () => store.list().map(describe),
    /** Masks stand for values that can no longer be read, so that the host still reaches all servers to mend its own. */
    listInClear: () => store.list().map((server) => (isReadable(server) ? describeInClear(server) : describe(server))),
    revealConfiguration: (id: string) => describeInClear(requireServer(id)).original_json,
    create,
    update,
    importAll,
    toggle,
    remove,
    onRemoved: removals.add,
    login,
    authorize: async (ref: McpServerRef) => ({ ...ref, transport: await signIns.authorize(await provideNode(ref)) }),
    lacksSignIn(id: string): boolean {
      const server = store.find(id);
      return server !== undefined && isSignedOut(server);
    },
    foundUpAtMs: (id: string) => store.find(id)?.last_connected,
    forSession,
  };
}

/** A server would take it for the value, and refuse each call instead of the check. */
function refusePlaceholder(name: string, transport: McpTransport): void {
  const placeholder = findPlaceholder(transport);
  if (!placeholder) return;
  const message = `"${name}" needs the value itself in place of "${placeholder}"`;
  throw new ApiError('MCP_VALUE_MISSING', message, { details: { name, placeholder } });
}

function outcomeOf({ success, needs_auth, tools }: McpConnectionTest): Partial<McpServer> {
  if (success) return { last_test_status: 'connected', tools, last_connected: Date.now() };
  return { last_test_status: needs_auth ? 'disconnected' : 'error' };
}
