import { join, resolve } from 'node:path';
import { errorMessage } from '../../../common/values.ts';
import { readJsonRecord, verifyCodexBundle } from './codex-bundle.ts';

/** The release build that makes the Codex bundle writes this description of it into the application's own folder. */
export const SOURCE_DESCRIPTOR_FILE = 'codex-source.json';
const RESULT_VARIABLES = ['BINARY', 'BINARY_SHA256', 'VERSION', 'VARIANT', 'DATA_ROOT'];

export interface ManagedCodexRequest {
  /** Changed in place, so that the backend inherits the result. */
  env: NodeJS.ProcessEnv;
  isPackaged: boolean;
  resourcesPath: string | undefined;
  appPath: string;
  mainModuleDir?: string;
  dataPath: string;
  platform?: string;
  arch?: string;
}

export type ManagedCodexResult =
  | { enabled: false }
  | { enabled: true; available: true; version: string }
  | { enabled: true; available: false; errorCode: string };

/** Tells the backend where the application's own Codex is, once it has been verified. Never throws. */
export function configureManagedCodex(request: ManagedCodexRequest): ManagedCodexResult {
  const { env, platform = process.platform, arch = process.arch } = request;
  // Inherited values would pass for verified ones.
  for (const name of RESULT_VARIABLES) delete env[`ORVEL_CODEX_${name}`];
  if (env.ORVEL_COMMERCIAL_ENABLED === '1') env.ORVEL_CODEX_ENABLED = '1';
  if (env.ORVEL_CODEX_ENABLED !== '1') return { enabled: false };

  try {
    const source = readJsonRecord(join(request.appPath, SOURCE_DESCRIPTOR_FILE));
    const bundleDir = join(findResourcesRoot(request), 'bundled-codex', `${platform}-${arch}`);
    const { binaryPath, binarySha256, manifest } = verifyCodexBundle({ bundleDir, source, platform, arch });
    const version = String(manifest.version);
    Object.assign(env, {
      ORVEL_CODEX_BINARY: binaryPath,
      ORVEL_CODEX_BINARY_SHA256: binarySha256,
      ORVEL_CODEX_VERSION: version,
      ORVEL_CODEX_VARIANT: String(manifest.variant),
      ORVEL_CODEX_DATA_ROOT: resolve(request.dataPath, 'managed-codex'),
    });
    return { enabled: true, available: true, version };
  } catch (error) {
    const message = errorMessage(error);
    const errorCode = /^ORVEL_CODEX_[A-Z0-9_]+$/.test(message) ? message : 'ORVEL_CODEX_BUNDLE_UNAVAILABLE';
    return { enabled: true, available: false, errorCode };
  }
}

function findResourcesRoot({ isPackaged, resourcesPath, appPath, mainModuleDir }: ManagedCodexRequest): string {
  if (isPackaged && resourcesPath) return resourcesPath;
  return join(mainModuleDir ? resolve(mainModuleDir, '../..') : appPath, 'resources');
}
