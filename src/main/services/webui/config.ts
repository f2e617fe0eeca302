/*
 * Settles the port and the reach of the web server from a JSON file, command-line switches and
 * environment variables. Loading checks only the outer shape of the file, so the two resolvers
 * test each field as they use it. For the port the first usable source wins; for remote access a
 * single yes is enough.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DEFAULT_WEBUI_PORT } from '../../../common/backend-protocol.ts';
import { hasErrorCode, isRecord } from '../../../common/values.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { WriteFile } from '../../base/storage/json-store.ts';

const ANY_ADDRESSES = ['0.0.0.0', '::', '::0'];

/** The file is written by hand, so a field may hold anything. */
export type UserWebUIConfig = Partial<Record<'port' | 'allowRemote' | 'adminUsername', unknown>>;

export async function loadUserWebUIConfig(
  path = getConfigFile(),
): Promise<{ config: UserWebUIConfig; path?: string; exists: boolean }> {
  try {
    const config: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(config) ? { config, path, exists: true } : { config: {}, path, exists: false };
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return { config: {}, path, exists: false };
    console.warn(`[WebUI] ${path} cannot be read, and is ignored:`, error);
    // Broken JSON or a denied read ends here. The absent `path` tells this case from a missing
    // file, since both report `exists: false`.
    return { config: {}, exists: false };
  }
}

/** @public For any part of the host that keeps a choice for the headless mode. */
export async function saveUserWebUIConfig(
  { port, allowRemote, adminUsername }: UserWebUIConfig,
  path = getConfigFile(),
): Promise<void> {
  await WriteFile(path, `${JSON.stringify({ port, allowRemote, adminUsername }, null, 2)}\n`);
}

export function resolveWebUIPort(
  config: UserWebUIConfig,
  getSwitchValue: (flag: string) => string | undefined,
  env = process.env,
): number {
  // An unusable value falls through to the next source, but within a pair presence decides: if
  // `port` is `abc`, `webui-port` is not asked and the environment comes next.
  return (
    parsePortValue(getSwitchValue('port') ?? getSwitchValue('webui-port')) ??
    parsePortValue(env.KESTUI_PORT ?? env.PORT) ??
    parsePortValue(config.port) ??
    DEFAULT_WEBUI_PORT
  );
}

export function resolveRemoteAccess(config: UserWebUIConfig, isRemoteMode: boolean, env = process.env): boolean {
  // A no cannot veto: with KESTUI_ALLOW_REMOTE=off, `allowRemote: true` in the file still opens
  // the server.
  return (
    isRemoteMode ||
    ANY_ADDRESSES.includes(env.KESTUI_HOST?.trim() ?? '') ||
    parseBooleanEnv(env.KESTUI_ALLOW_REMOTE || env.KESTUI_REMOTE) === true ||
    config.allowRemote === true
  );
}

export function parsePortValue(value: unknown): number | undefined {
  // `parseInt` stops at the first foreign character, so the text `8080x` gives 8080, while the
  // number 80.5 is refused below.
  const port = typeof value === 'number' ? value : Number.parseInt(String(value), 10);
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined;
}

function parseBooleanEnv(value = ''): boolean | undefined {
  const word = value.trim().toLowerCase();
  if (['1', 'true', 'yes', 'on'].includes(word)) return true;
  return ['0', 'false', 'no', 'off'].includes(word) ? false : undefined;
}

function getConfigFile(): string {
  return join(getPlatformFolder('userData'), 'webui.config.json');
}
