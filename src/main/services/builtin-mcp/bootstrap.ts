/*
 * Brings the backend's list of MCP servers in line with the three built-in ones at each start. It
 * reads the image selection, the model providers and the stored servers, derives the image
 * server's environment from them, and imports whichever built-ins are missing by name. Servers
 * that were already stored are then compared with the launch that this installation would use, and
 * updated where command, arguments or environment differ. A failed read of the selection or the
 * providers is tolerated, but without the server list the whole run rejects, since nothing could
 * be compared.
 */
import { isDeepStrictEqual } from 'node:util';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { httpGetClientSetting } from '../../../common/api/system.ts';
import { BUILTIN_BROWSER_MCP_NAME } from '../../../common/browser-control.ts';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../common/builtin-mcp.ts';
import type { McpServer, McpServerPayload } from '../../../common/records/mcp.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import {
  BUILTIN_CHROME_DEVTOOLS_NAME,
  CHROME_DEVTOOLS_LAUNCH,
  ensureBuiltinChromeDevtoolsAvailability,
  repairChromeDevtools,
} from './chrome-devtools.ts';
import {
  IMAGE_SELECTION_KEY,
  type ImageResolution,
  type ImageSelection,
  logImageGenerationEnvResolution,
  resolveImageGenerationMcpEnv,
  resolveImageGenerationMigrationConfig,
} from './image-selection.ts';
import { IMAGE_VARIABLES } from './image-variables.ts';
import { launchScript } from './scripts.ts';

type BuiltinServer = McpServerPayload & { enabled: boolean };

/**
 * Building and refreshing use the same name, so an entry just imported shows no drift at the next
 * start while the script stays in place.
 */
const BUILTIN_BROWSER_SCRIPT = 'builtin-mcp-browser';

interface Launch {
  command: string;
  args: string[];
  env?: Record<string, string>;
}

/** At every start: enters the built-in servers that the backend lacks, and mends those that have drifted. */
export async function ensureBootstrapMcpServersInDb(configFile: Pick<JsonStore, 'getSync'>): Promise<void> {
  const [stored, providers, servers] = await Promise.all([
    // Without it, the config store's value stands.
    httpGetClientSetting(IMAGE_SELECTION_KEY)
      .invoke()
      .catch(() => undefined),
    ipcBridge.mode.listProviders.invoke().catch((error: unknown) => {
      // An empty list lets the other servers be set up all the same. If the image provider then
      // cannot be resolved, a stored image server keeps its environment.
      console.warn('[Migration] MCP bootstrap could not load providers for image generation env resolution', error);
      return [];
    }),
    ipcBridge.mcpService.listServers.invoke(),
  ]);
  const fileValue = configFile.getSync(IMAGE_SELECTION_KEY);
  const selection = resolveImageGenerationMigrationConfig({ [IMAGE_SELECTION_KEY]: stored }, fileValue);
  // Among several servers of this name the last one counts; the lookups for the other two
  // built-ins take the first.
  const imageServer = servers.findLast(({ name }) => name === BUILTIN_IMAGE_GEN_NAME);
  const resolution = resolveImageGenerationMcpEnv(selection, providers, imageServer && getEnvironment(imageServer));
  logImageGenerationEnvResolution(resolution, 'bootstrap');

  const builtins = [
    buildChromeDevtoolsServer(),
    buildBuiltinBrowserServer(),
    buildBuiltinImageGenerationServer(resolution, selection),
  ];
  // The name alone decides, so a built-in that the user has switched off or altered is not
  // imported again. If only the browser server is stored, the other two are imported.
  const missing = builtins.filter(({ name }) => !servers.some((server) => server.name === name));
  if (missing.length > 0) await ipcBridge.mcpService.batchImportServers.invoke({ servers: missing });
  // The list was read before the import, so the steps from here on touch only servers that were
  // there already; the new ones carry the current launch anyway.
  const chromeDevtools = servers.find(({ name }) => name === BUILTIN_CHROME_DEVTOOLS_NAME);
  if (chromeDevtools) await repairChromeDevtools(chromeDevtools);
  await ensureBuiltinChromeDevtoolsAvailability();
  const isImageUpdated = imageServer !== undefined && (await refreshImageServer(imageServer, resolution));
  const browserServer = servers.find(({ name }) => name === BUILTIN_BROWSER_MCP_NAME);
  const isBrowserUpdated = browserServer !== undefined && (await refreshBrowserServer(browserServer));

  // Serves the log alone: a record from the backend wins, then any value in the config store, even
  // null.
  const source = isRecord(stored) ? 'backend' : fileValue === undefined ? 'none' : 'file';
  console.info(
    `[Migration] MCP bootstrap completed, imported ${missing.length} missing defaults, ` +
      `updated image server: ${say(isImageUpdated)}, updated browser server: ${say(isBrowserUpdated)}, ` +
      `image config source: ${source}, image enabled: ${say(selection?.switch === true)}`,
  );
}

/**
 * The entry is made even when no provider resolves, but then with an empty environment and
 * switched off. It starts enabled only if the user's switch is on and the resolution succeeded.
 */
export function buildBuiltinImageGenerationServer(
  resolution: ImageResolution,
  selection: ImageSelection | undefined,
): BuiltinServer {
  return {
    name: BUILTIN_IMAGE_GEN_NAME,
    description: 'Built-in image generation tool powered by AI models. Configure the model in Settings > Tools.',
    enabled: selection?.switch === true && resolution.ok,
    builtin: true,
    ...describeLaunch(BUILTIN_IMAGE_GEN_NAME, launchImageServer(resolution.ok ? resolution.env : {})),
  };
}

function buildChromeDevtoolsServer(): BuiltinServer {
  return {
    name: BUILTIN_CHROME_DEVTOOLS_NAME,
    description: 'Default MCP server: chrome-devtools',
    enabled: false,
    builtin: true,
    ...describeLaunch(BUILTIN_CHROME_DEVTOOLS_NAME, CHROME_DEVTOOLS_LAUNCH),
  };
}

function buildBuiltinBrowserServer(): BuiltinServer {
  return {
    name: BUILTIN_BROWSER_MCP_NAME,
    description:
      "Control Orvel Rure's built-in browser (the side preview panel): open pages, click, type and read content. " +
      'Sign-in state is shared across tabs and preserved between sessions.',
    enabled: true,
    builtin: true,
    ...describeLaunch(BUILTIN_BROWSER_MCP_NAME, launchScript(BUILTIN_BROWSER_SCRIPT)),
  };
}

async function refreshBrowserServer(server: McpServer): Promise<boolean> {
  const { isTransportChanged, isJsonChanged } = await followLaunch(server, launchScript(BUILTIN_BROWSER_SCRIPT));
  if (!isTransportChanged && !isJsonChanged) return false;
  const facts = `transport changed: ${say(isTransportChanged)}, json changed: ${say(isJsonChanged)}`;
  console.info(`[Migration] browser MCP path drifted, server id: ${server.id}, ${facts}`);
  return true;
}

/**
 * Tells whether the stored image server had to be updated. An unresolved provider does not end the
 * work: the stored environment is kept and the script's path is still brought up to date.
 */
async function refreshImageServer(server: McpServer, resolution: ImageResolution): Promise<boolean> {
  if (!resolution.ok) {
    const facts = `server id: ${server.id}, reason: ${resolution.reason}`;
    console.warn(`[Migration] skipped image MCP env update because provider could not be resolved, ${facts}`);
  }
  // A server reached in another way has no command or environment to compare, so it is left as it
  // is.
  if (server.transport.type !== 'stdio') return false;
  // When the resolution succeeded, our own variables are dropped first, so one that the new
  // environment lacks does not linger. With X as ours and A as the user's, a stored A and X plus a
  // new environment without X leave just A. When it failed, no name counts as ours and everything
  // stays.
  const ownNames: string[] = resolution.ok ? Object.values(IMAGE_VARIABLES) : [];
  const others = Object.entries(server.transport.env).filter(([name]) => !ownNames.includes(name));
  // The server's script lies in another folder after each update, whatever has become of the provider.
  const launch = launchImageServer({ ...Object.fromEntries(others), ...(resolution.ok && resolution.env) });
  const { isTransportChanged, isJsonChanged } = await followLaunch(server, launch);
  const isChanged = isTransportChanged || isJsonChanged;
  console.info(
    `[Migration] image MCP bootstrap decision, server id: ${server.id}, transport changed: ` +
      `${say(isTransportChanged)}, json changed: ${say(isJsonChanged)}, will update: ${say(isChanged)}`,
  );
  return isChanged;
}

/** Updates a stored server whose launch is no longer this one, and tells what differed. */
async function followLaunch(server: McpServer, launch: Launch) {
  // The update carries the transport and the JSON text only; name, description and the enabled
  // flag are not sent.
  const data = describeLaunch(server.name, launch);
  const isTransportChanged = !isDeepStrictEqual(server.transport, data.transport);
  // Both texts are parsed before comparing, so different spacing or key order does not count as a
  // change.
  const isJsonChanged = !isDeepStrictEqual(parseJson(server.original_json), parseJson(data.original_json));
  if (isTransportChanged || isJsonChanged) await ipcBridge.mcpService.updateServer.invoke({ id: server.id, data });
  return { isTransportChanged, isJsonChanged };
}

function describeLaunch(name: string, launch: Launch): Pick<McpServer, 'transport' | 'original_json'> {
  // The empty env stands first so that the launch's own replaces it. A launch without env thus
  // gets an empty one in the transport and none in the JSON text.
  return {
    transport: { type: 'stdio', env: {}, ...launch },
    original_json: JSON.stringify({ mcpServers: { [name]: launch } }, null, 2),
  };
}

function launchImageServer(env: Record<string, string>): Launch {
  // The given env comes last and replaces, rather than joins, one that the script's launch might
  // bring.
  return { ...launchScript('builtin-mcp-image-gen'), env };
}

function getEnvironment({ transport }: McpServer): Record<string, string> | undefined {
  return transport.type === 'stdio' ? transport.env : undefined;
}

function say(flag: boolean): string {
  return flag ? 'yes' : 'no';
}
