import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { readPackagedEnvironment } from './packaged-environment.ts';

const PRODUCT = { commercialEnabled: true, codexEnabled: false, accountUrl: 'https://id.test:8443/', canvasDist: 'v1' };
const TEST_BUILD = { name: 'orvel-rure-update-test', productName: 'Orvel Rure Update Test' };
const product = (change: object) => ({ 'orvel-product.json': { ...PRODUCT, ...change } });
const isolated = (userDataDir: string, identity: object = TEST_BUILD) => ({
  'package.json': identity,
  'orvel-update-test.json': { schemaVersion: 1, userDataDir },
});

function read(files: Record<string, object>) {
  using folder = createTemporaryFolder();
  for (const [name, value] of Object.entries(files)) writeFiles(folder.path, { [name]: JSON.stringify(value) });
  return readPackagedEnvironment({ resourcesPath: folder.path, appPath: folder.path });
}

test("an installation's files become variables, and an ordinary build has none", () => {
  assert.deepEqual(read({ 'package.json': { name: 'orvel-rure' } }), {});
  assert.deepEqual(read({ ...product({}), ...isolated('/data/../profile') }), {
    ORVEL_COMMERCIAL_ENABLED: '1',
    ORVEL_CODEX_ENABLED: '0',
    ORVEL_ACCOUNT_URL: 'https://id.test:8443',
    ORVEL_CANVAS_DIST: 'v1',
    ORVEL_REZU_UPDATE_TEST: '1',
    ORVEL_REZU_USER_DATA_DIR: '/profile',
  });
});

for (const [name, files, refusal] of [
  ['a later schema', product({ schemaVersion: 2 }), /product configuration/],
  ['a canvas folder that leads upwards', product({ canvasDist: '..' }), /product configuration/],
  ['an account address with a path', product({ accountUrl: 'https://id.test/a' }), /account origin/],
  ['an account address without TLS', product({ accountUrl: 'http://id.test' }), /account origin/],
  ['a test build without its profile', { 'package.json': TEST_BUILD }, /Missing packaged/],
  ['a test profile in an ordinary build', isolated('/profile', { name: 'orvel-rure' }), /test identity/],
  ['a relative test profile', isolated('profile'), /test profile/],
  ['the root as test profile', isolated('/profile/..'), /test profile/],
] as const) {
  test(`${name} is refused`, () => assert.throws(() => read(files), refusal));
}
