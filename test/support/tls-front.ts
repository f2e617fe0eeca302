/*
 * Puts a TLS listener on a free loopback port in front of a plain HTTP server. Each connection is
 * decrypted and its bytes are relayed both ways, without being parsed. Disposing closes only the
 * listener; the key and certificate stay in the caller's folder.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { createServer } from 'node:tls';
import { needsLinuxTools } from './tools.ts';

/**
 * It is split at spaces into arguments, so no single argument may contain one.
 */
const NEW_CERTIFICATE = 'req -x509 -newkey rsa:2048 -nodes -subj /CN=test -addext subjectAltName=IP:127.0.0.1';

/** The options of a test that needs `putBehindTls`. */
export const NEEDS_TLS = needsLinuxTools('openssl');

/** The same server at an HTTPS address, with a certificate that nobody knows yet. */
export async function putBehindTls(origin: string, folder: string) {
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  execFileSync('openssl', [...NEW_CERTIFICATE.split(' '), '-keyout', key, '-out', certificate], { stdio: 'ignore' });
  // The empty callback takes the error of a connection that breaks off, which tests may cause at
  // will.
  const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, (socket) =>
    pipeline(socket, connect(Number(new URL(origin).port), '127.0.0.1'), socket, () => {}),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = Object(server.address());
  return { origin: `https://127.0.0.1:${port}`, certificate, [Symbol.dispose]: () => void server.close() };
}
