import { readFileSync } from 'node:fs';
import { isAbsolute, join, parse, resolve } from 'node:path';
import { hasErrorCode, isRecord } from '../../../common/values.ts';

export const PRODUCT_FILE = 'orvel-product.json';
const UPDATE_TEST_FILE = 'orvel-update-test.json';
const TEST_PACKAGE = { name: 'orvel-rure-update-test', productName: 'Orvel Rure Update Test' };

type Variables = Record<string, string>;

/** The variables that an installation's own files set. They win over inherited ones. */
export function readPackagedEnvironment({ resourcesPath, appPath }: Record<'resourcesPath' | 'appPath', string>) {
  const product = readOptionalJson(join(resourcesPath, PRODUCT_FILE));
  return {
    ...(product === undefined ? {} : productEnvironment(product)),
    ...updateTestEnvironment(resourcesPath, appPath),
  };
}

/** A build for trying updates keeps its data apart and may use a feed on loopback. No other build may. */
export function updateTestEnvironment(resourcesPath: string, appPath?: string): Variables {
  const isolation = readOptionalJson(join(resourcesPath, UPDATE_TEST_FILE));
  const identity = appPath && readOptionalJson(join(appPath, 'package.json'));
  const isTestPackage =
    isRecord(identity) && identity.name === TEST_PACKAGE.name && identity.productName === TEST_PACKAGE.productName;

  if (isolation === undefined) {
    if (isTestPackage) throw new Error('Missing packaged Orvel update test isolation configuration');
    return {};
  }
  if (!isTestPackage || !isRecord(isolation)) throw new Error('Invalid packaged Orvel update test identity');
  if (isolation.schemaVersion !== 1 || !isProfileFolder(isolation.userDataDir)) {
    throw new Error('Invalid packaged Orvel update test profile');
  }
  return { ORVEL_REZU_UPDATE_TEST: '1', ORVEL_REZU_USER_DATA_DIR: resolve(isolation.userDataDir) };
}

export function productEnvironment(value: unknown): Variables {
  const { schemaVersion = 1, commercialEnabled, codexEnabled, accountUrl, canvasDist } = isRecord(value) ? value : {};
  if (
    schemaVersion !== 1 ||
    typeof commercialEnabled !== 'boolean' ||
    typeof codexEnabled !== 'boolean' ||
    typeof accountUrl !== 'string' ||
    typeof canvasDist !== 'string' ||
    !/^(?!\.\.?$)[\w.-]+$/.test(canvasDist)
  ) {
    throw new Error('Invalid packaged Orvel product configuration');
  }
  const { protocol, username, password, pathname, search, hash, origin } = new URL(accountUrl);
  if (protocol !== 'https:' || username || password || pathname !== '/' || search || hash) {
    throw new Error('Invalid packaged Orvel account origin');
  }
  return {
    ORVEL_COMMERCIAL_ENABLED: commercialEnabled ? '1' : '0',
    ORVEL_CODEX_ENABLED: codexEnabled ? '1' : '0',
    ORVEL_ACCOUNT_URL: origin,
    ORVEL_CANVAS_DIST: canvasDist,
  };
}

function isProfileFolder(path: unknown): path is string {
  if (typeof path !== 'string' || path !== path.trim() || path.includes('\0') || !isAbsolute(path)) return false;
  if (process.platform === 'win32' && !/^[a-z]:[\\/]/i.test(path)) return false;
  return resolve(path) !== parse(resolve(path)).root;
}

/** A file that is there but damaged throws: going on without it would run another edition, or on the real profile. */
function readOptionalJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw new Error(`${path} cannot be read`, { cause: error });
  }
}
