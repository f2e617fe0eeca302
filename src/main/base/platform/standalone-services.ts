import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../../../common/values.ts';
import type { PlatformServices } from './types.ts';
import { forkWorker } from './worker.ts';

/** The services of a process without a desktop, such as a worker of the host. */
export function StandalonePlatformServices(env = process.env): PlatformServices {
  const serverDir = join(homedir(), '.kestui-server');
  const { name, version } = readManifest();
  return {
    paths: {
      getDataDir: () => env.DATA_DIR || serverDir,
      getTempDir: tmpdir,
      getHomeDir: homedir,
      getLogsDir: () => env.LOGS_DIR || join(serverDir, 'logs'),
      getAppPath: () => process.cwd(),
      isPackaged: () => env.IS_PACKAGED === 'true',
      getSystemPath: () => null,
      getName: () => (typeof name === 'string' ? name : 'kestui'),
      getVersion: () => (typeof version === 'string' ? version : '0.0.0'),
      needsCliSafeSymlinks: () => false,
    },
    worker: { fork: forkWorker },
    power: { preventSleep: () => null, preventDisplaySleep: () => null, isHeld: () => false, allowSleep() {} },
    notification: { send: async () => false },
    network: { fetch: (address, options) => fetch(address, options) },
  };
}

function readManifest(): Record<string, unknown> {
  try {
    const manifest: unknown = JSON.parse(readFileSync('package.json', 'utf8'));
    return isRecord(manifest) ? manifest : {};
  } catch {
    // Only the reported name and version depend on it, and both have defaults.
    return {};
  }
}
