/*
 * Checks how the web interface settles its port, whether it opens to the network and which LAN
 * address it shows, and how its configuration file is written and read. Most cases are tables or
 * short calls that pair an input with the expected answer. The file test works on a real file in a
 * temporary folder.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { getSwitchValue } from '../../base/launch/flags.ts';
import { loadUserWebUIConfig, resolveRemoteAccess, resolveWebUIPort, saveUserWebUIConfig } from './config.ts';
import { pickLanIP } from './lan.ts';

silenceConsole();

test('the port comes from the first source that names a valid one', () => {
  // In the second row `--port` is followed by another flag and so has no value, which lets
  // `--webui-port` answer. In the third, the digits at the start of `83abc` are enough. In the
  // last, 65536 is one above the highest port, and 0 and null do not count either, so the default
  // is left.
  for (const [args, env, config, expected] of [
    ['--port=81 --webui-port 82', { PORT: '83' }, { port: 84 }, 81],
    ['--port --remote --webui-port 82', {}, {}, 82],
    ['--port abc --webui-port 82', { PORT: '83abc' }, {}, 83],
    ['', { KESTUI_PORT: '', PORT: '83' }, { port: '84' }, 84],
    ['--port 65536', { KESTUI_PORT: '0' }, { port: null }, 25808],
  ] as const) {
    const lookUp = (flag: string) => getSwitchValue(flag, args.split(' '));
    assert.equal(resolveWebUIPort(config, lookUp, env), expected, args);
  }
});

test('one yes opens the server to the network, and nothing less does', () => {
  // An empty variable lets the next one speak, while `off` silences it: the second row is open and
  // the fourth is not. In the last row neither a single LAN address as host nor the string
  // `'true'` is a yes.
  for (const [env, config, expected] of [
    [{ KESTUI_HOST: ' :: ' }, {}, true],
    [{ KESTUI_ALLOW_REMOTE: '', KESTUI_REMOTE: ' Yes' }, {}, true],
    [{ KESTUI_ALLOW_REMOTE: 'off' }, { allowRemote: true }, true],
    [{ KESTUI_ALLOW_REMOTE: 'off', KESTUI_REMOTE: '1' }, {}, false],
    [{ KESTUI_HOST: '192.168.1.7' }, { allowRemote: 'true' }, false],
  ] as const) {
    assert.equal(resolveRemoteAccess(config, false, env), expected, JSON.stringify([env, config]));
  }
});

test('the file keeps only its own fields, for its owner alone, and rubbish in it counts as nothing', async () => {
  using folder = createTemporaryFolder();
  // The folder `new` does not exist yet, so saving has to create it.
  const path = join(folder.path, 'new', 'webui.config.json');
  // The password must not reach the file, and the port is written first although it is given last.
  const given = { password: 'never', allowRemote: true, port: 81 };
  await saveUserWebUIConfig(given, path);
  assert.equal(readFileSync(path, 'utf8'), '{\n  "port": 81,\n  "allowRemote": true\n}\n');
  // The mask covers the permission bits of the group and of others, and none of them may be set.
  assert.equal(statSync(path).mode & 0o077, 0);
  // The first text cannot be parsed; the other two are valid JSON but not objects.
  for (const rubbish of ['{', 'null', '7']) {
    writeFileSync(path, rubbish);
    const { config, exists } = await loadUserWebUIConfig(path);
    assert.deepEqual([config, exists], [{}, false]);
  }
});

test('the LAN address is that of the most homely network', () => {
  const pick = (...addresses: string[]) =>
    pickLanIP({ eth: addresses.map((address) => ({ address, family: 'IPv4', internal: address === '127.0.0.1' })) });
  // The 192.168 network wins although it is listed after the others, and the first of its two
  // addresses is taken.
  assert.equal(pick('10.0.0.5', '172.20.0.2', '192.168.1.7', '192.168.1.8'), '192.168.1.7');
  assert.equal(pick('169.254.0.1', '172.32.0.1', '10.0.0.5'), '10.0.0.5');
  assert.equal(pick('127.0.0.1', '198.18.0.1', '169.254.0.1'), undefined);
});
