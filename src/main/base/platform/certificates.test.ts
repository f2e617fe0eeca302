/*
 * Starts a host process against a TLS server whose certificate counts as part of the system's
 * store, and checks that both the host and a process it starts can connect.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { NEEDS_TLS, putBehindTls } from '../../../../test/support/tls-front.ts';

/**
 * Yields the status or, on failure, the code of the cause, so that a refused certificate shows up
 * in the output instead of ending the script.
 */
const LOOK = `const look = () => fetch(process.argv[1]).then(({ status }) => status, ({ cause }) => cause.code);`;
const HOST = `${LOOK}
const { trustSystemCertificates } = await import(${JSON.stringify(import.meta.resolve('./certificates.ts'))});
trustSystemCertificates();
const ask = ${JSON.stringify(`${LOOK} console.log(await look());`)};
const { execFileSync } = process.getBuiltinModule('node:child_process');
console.log(await look(), String(execFileSync(process.execPath, ['--input-type=module', '-e', ask, process.argv[1]])));`;

test('a server that the system trusts is trusted by the host and by what it starts', NEEDS_TLS, async () => {
  using folder = createTemporaryFolder();
  using server = await startServer((_, response) => response.end());
  using front = await putBehindTls(`http://127.0.0.1:${server.port}`, folder.path);
  // With `NODE_USE_SYSTEM_CA` inherited, `trustSystemCertificates` would return at once and the
  // test would prove nothing about it.
  const { NODE_EXTRA_CA_CERTS: _, NODE_USE_SYSTEM_CA: __, ...env } = process.env;
  // Where the system's store lies.
  Object.assign(env, { SSL_CERT_FILE: front.certificate });
  const answer = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', HOST, front.origin], {
    env,
  });
  // The host's own request comes first, then that of its child.
  assert.deepEqual(answer.stdout.trim().split(/\s+/), ['200', '200']);
});
