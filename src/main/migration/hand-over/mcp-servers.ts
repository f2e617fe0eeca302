import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { httpRequest } from '../../../common/backend-client/request.ts';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../common/builtin-mcp.ts';
import {
  type ConfigFile,
  fetchExistingClientKeys,
  fieldsOf,
  listOf,
  setBackendClientPreferences,
  textOf,
} from './stores.ts';

const MCP_LIST_KEY = 'mcp.config';
const BUILTIN_IMAGE_GEN_ID = 'builtin-image-gen';

/** Both old lists are read, and emptied only when the backend has every server of them. */
export async function migrateLegacyMcpConfigToDb(configFile: ConfigFile): Promise<void> {
  const inBackend = listOf((await fetchExistingClientKeys())[MCP_LIST_KEY]);
  const inFile = listOf(configFile.readOrFail(MCP_LIST_KEY));
  const legacy = [...inBackend, ...inFile];
  if (legacy.length === 0) return console.info('[Migration] legacy MCP migration skipped — no legacy servers found');

  // The backend tells servers apart without case and blanks, and an import replaces a server of the same name.
  const keyOf = (name: unknown) => textOf(name)?.trim().toLowerCase();
  const known = new Set((await ipcBridge.mcpService.listServers.invoke()).map(({ name }) => keyOf(name)));
  const servers = legacy
    .map(fieldsOf)
    .filter(({ name, transport }) => keyOf(name) && transport)
    .map(normalizeLegacyMcpServer)
    .filter(({ name }) => !known.has(keyOf(name)) && known.add(keyOf(name)));
  const counts = `importing ${servers.length} missing, skipping ${legacy.length - servers.length} existing`;
  console.info(`[Migration] legacy MCP migration found ${legacy.length} servers, ${counts}`);

  // One by one, so that a record which the backend refuses does not hold the others back for ever.
  const failures: unknown[] = [];
  for (const server of servers) {
    await httpRequest('POST', '/api/mcp/servers/import', { servers: [server] }).catch((error: unknown) =>
      failures.push(error),
    );
  }
  if (failures.length > 0) throw new AggregateError(failures, `${failures.length} MCP server(s) could not be imported`);
  if (inBackend.length > 0) await setBackendClientPreferences({ [MCP_LIST_KEY]: null });
  if (inFile.length > 0) await configFile.set(MCP_LIST_KEY, []);
}

/** The windows read the built-in entries of the client setting. */
export async function syncBuiltinMcpConfig(configFile: ConfigFile): Promise<void> {
  const isBuiltin = (server: unknown) => fieldsOf(server).builtin === true;
  const builtins = listOf(configFile.getSync(MCP_LIST_KEY)).filter(isBuiltin);
  if (builtins.length === 0) return;
  const present = listOf((await fetchExistingClientKeys())[MCP_LIST_KEY]);
  const merged = [...present.filter((server) => !isBuiltin(server)), ...builtins];
  if (JSON.stringify(present) === JSON.stringify(merged)) return;
  await setBackendClientPreferences({ [MCP_LIST_KEY]: merged });
  console.info(`[Orvel Rure] Synced builtin MCP config to backend settings (${builtins.length} builtin servers)`);
}

function normalizeLegacyMcpServer(server: Record<string, unknown>): Record<string, unknown> {
  const isImageServer =
    (server.builtin === true && server.id === BUILTIN_IMAGE_GEN_ID) || server.name === BUILTIN_IMAGE_GEN_NAME;
  return isImageServer ? { ...server, name: BUILTIN_IMAGE_GEN_NAME, builtin: true } : server;
}
