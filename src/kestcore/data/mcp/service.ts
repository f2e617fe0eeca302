import { randomUUID } from 'node:crypto';
import type { McpServer, McpServerRef, McpTransport } from '../../../common/records/mcp.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { isMasked, maskVariables, openVariables, type Secrets, sealVariables } from '../../base/secrets/service.ts';
import { testConnection } from './connection-test.ts';
import type { McpServerDraft } from './schemas.ts';
import { maskConfiguration, secretsOf, unmaskConfiguration, withSecrets } from './secret-fields.ts';
import { createMcpStore, type StoredServer } from './store.ts';

export { connectMcpServer } from './client.ts';
export { mcpServerRefSchema } from './schemas.ts';
export { describeMcpFailure } from './secret-fields.ts';

export interface McpChoice {
  /** Stored servers, taken whether enabled or not. Without a list, all enabled ones are taken. */
  ids?: readonly string[];
  /** Servers that a window sent whole. One that is also stored is taken from the store, since windows see masks. */
  refs?: readonly McpServerRef[];
}

export interface McpService {
  /** With their secrets in the clear: for starting an agent, never for an answer or a log. */
  forSession(choice?: McpChoice): McpServerRef[];
}

export type McpServers = ReturnType<typeof createMcpService>;

/** The user's MCP servers. Every record that it answers is masked, but for `listInClear` and `forSession`. */
export function createMcpService(database: Database, secrets: Secrets) {
  const store = createMcpStore(database);

  function describeInClear({ sealed, ...server }: StoredServer): McpServer {
    const values = openVariables(secrets, sealed);
    const transport = withSecrets(server.transport, values);
    return { ...server, transport, original_json: unmaskConfiguration(server.original_json, values) };
  }

  function seal(transport: McpTransport, former?: StoredServer): Pick<StoredServer, 'transport' | 'sealed'> {
    const sealed = sealVariables(secrets, secretsOf(transport), former?.sealed);
    return { transport: withSecrets(transport, maskVariables(sealed)), sealed };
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

  function create({ transport, original_json, ...draft }: McpServerDraft): McpServer {
    const now = Date.now();
    return save({
      id: randomUUID(),
      enabled: false,
      builtin: false,
      ...draft,
      ...seal(transport),
      original_json: maskConfiguration(original_json),
      created_at: now,
      updated_at: now,
    });
  }

  /** Changes the fields that are given. A masked value keeps the stored one. */
  function update(id: string, { transport, original_json, ...changes }: Partial<McpServerDraft>): McpServer {
    const former = requireServer(id);
    return save({
      ...former,
      ...changes,
      ...(transport && seal(transport, former)),
      original_json: maskConfiguration(original_json ?? former.original_json),
      updated_at: Date.now(),
    });
  }

  /** Answers the servers that were created; one whose name is taken is passed over. */
  function importAll(drafts: McpServerDraft[]): McpServer[] {
    return store.transaction(() => drafts.flatMap((draft) => (store.findByName(draft.name) ? [] : create(draft))));
  }

  function forSession({ ids, refs = [] }: McpChoice = {}): McpServerRef[] {
    const stored = store
      .list()
      .filter(({ id, enabled }) => (ids?.includes(id) ?? enabled) || refs.some((ref) => ref.id === id))
      .map(describeInClear);
    const unstored = refs.filter((ref) => !stored.some(({ id, name }) => id === ref.id || name === ref.name));
    // Masks tell of a stored server that has been deleted since.
    const usable = unstored.filter((ref) => !Object.values(secretsOf(ref.transport)).some(isMasked));
    return [...stored, ...usable].map(({ id, name, transport }) => ({ id, name, transport }));
  }

  /** A stored server is tested as it is stored, so that its secrets go to no other address than its own. */
  function test({ id, transport }: McpServerRef, signal: AbortSignal) {
    const stored = store.find(id);
    return testConnection(stored ? describeInClear(stored).transport : transport, signal);
  }

  return {
    test,
    list: () => store.list().map(describe),
    listInClear: () => store.list().map(describeInClear),
    create,
    update,
    importAll,
    toggle: (id: string) => update(id, { enabled: !requireServer(id).enabled }),
    remove: (id: string) => store.remove(requireServer(id).id),
    forSession,
  };
}

function describe({ sealed: _sealed, ...server }: StoredServer): McpServer {
  return server;
}
