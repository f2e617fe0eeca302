import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { httpRequest } from '../../../../common/backend-client/request.ts';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../../common/builtin-mcp.ts';
import { toMcpNameKey } from '../../../../common/records/mcp.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { type ConfigFile, fetchExistingClientKeys, listOf, setBackendClientPreferences, textOf } from './stores.ts';

const MCP_LIST_KEY = 'mcp.config';
const BUILTIN_IMAGE_GEN_ID = 'builtin-image-gen';

/**
 * Both old lists are read. A server leaves its list as soon as the backend has it, and not before: it is never lost,
 * and does not come back after the person has deleted it.
 */
export async function migrateLegacyMcpConfigToDb(configFile: ConfigFile): Promise<void> {
  const inBackend = listOf((await fetchExistingClientKeys())[MCP_LIST_KEY]);
  const inFile = listOf(configFile.readOrFail(MCP_LIST_KEY));
  const legacy = [...inBackend, ...inFile];
  if (legacy.length === 0) return console.info('[Migration] legacy MCP migration skipped — no legacy servers found');

  const arrived = new Set((await ipcBridge.mcpService.listServers.invoke()).map(({ name }) => name));
  // The backend tells servers apart without case, and refuses a name that is taken.
  const taken = new Set(Array.from(arrived, toMcpNameKey));
  const servers = legacy
    .flatMap((entry) => normalizeLegacyMcpServer(entry) ?? [])
    .filter(({ name }) => !taken.has(toMcpNameKey(name)) && taken.add(toMcpNameKey(name)));
  const counts = `importing ${servers.length} missing, skipping ${legacy.length - servers.length} existing`;
  console.info(`[Migration] legacy MCP migration found ${legacy.length} servers, ${counts}`);

  // One by one, so that a record which the backend refuses does not hold the others back for ever.
  const failures: Error[] = [];
  for (const server of servers) {
    await httpRequest('POST', '/api/mcp/servers/import', { servers: [server] }).then(
      () => arrived.add(server.name),
      (cause: unknown) => failures.push(new Error(`The server "${server.name}" was not imported`, { cause })),
    );
  }

  const isWaiting = (entry: unknown) => {
    const server = normalizeLegacyMcpServer(entry);
    return server !== undefined && !arrived.has(server.name);
  };
  const [leftInBackend, leftInFile] = [inBackend.filter(isWaiting), inFile.filter(isWaiting)];
  if (leftInBackend.length < inBackend.length)
    await setBackendClientPreferences({ [MCP_LIST_KEY]: leftInBackend.length > 0 ? leftInBackend : null });
  if (leftInFile.length < inFile.length) await configFile.set(MCP_LIST_KEY, leftInFile);
  if (failures.length > 0) throw new AggregateError(failures, `${failures.length} MCP server(s) could not be imported`);
}

/** The windows read the built-in entries of the client setting. It is not encrypted, so one that may hold a key waits. */
export async function syncBuiltinMcpConfig(configFile: ConfigFile): Promise<void> {
  const isBuiltin = (server: unknown) => fieldsOf(server).builtin === true;
  const builtins = listOf(configFile.getSync(MCP_LIST_KEY)).filter(
    (server) => isBuiltin(server) && !mayHoldKey(server),
  );
  if (builtins.length === 0) return;
  const present = listOf((await fetchExistingClientKeys())[MCP_LIST_KEY]);
  const merged = [...present.filter((server) => !isBuiltin(server)), ...builtins];
  if (JSON.stringify(present) === JSON.stringify(merged)) return;
  await setBackendClientPreferences({ [MCP_LIST_KEY]: merged });
  console.info(`[Orvel Rure] Synced builtin MCP config to backend settings (${builtins.length} builtin servers)`);
}

/** Nothing for an entry that is no server. */
function normalizeLegacyMcpServer(entry: unknown): { name: string; builtin?: boolean } | undefined {
  const server = fieldsOf(entry);
  const name = textOf(server.name)?.trim();
  if (!name || !server.transport) return undefined;
  const isImageServer =
    (server.builtin === true && server.id === BUILTIN_IMAGE_GEN_ID) || name === BUILTIN_IMAGE_GEN_NAME;
  return isImageServer ? { ...server, name: BUILTIN_IMAGE_GEN_NAME, builtin: true } : { ...server, name };
}

function mayHoldKey(server: unknown): boolean {
  const { env, headers } = fieldsOf(fieldsOf(server).transport);
  return Object.keys({ ...fieldsOf(env), ...fieldsOf(headers) }).length > 0;
}
