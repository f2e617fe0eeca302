import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { type BackendClient, createClient } from './backend-client.ts';

export const TEST_PASSWORD = 'a long and rare phrase';

export function setPassword(backend: Pick<BackendClient, 'call'>, password = TEST_PASSWORD) {
  return backend.call('POST', '/api/webui/change-password', { new_password: password });
}

/** What the login page sends to the server at `url`. */
export function postLogin(url: string, fields: object = {}, path = '/login'): Promise<Response> {
  return fetch(url + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', origin: url },
    body: JSON.stringify({ username: 'admin', password: TEST_PASSWORD, ...fields }),
  });
}

/** Signs in, and makes the calls of that browser. */
export async function signIn(url: string, fields?: object): Promise<BackendClient> {
  const answer = await postLogin(url, fields);
  assert.equal(answer.status, 200);
  return createClient(url, { cookie: answer.headers.get('set-cookie')?.split(';')[0] ?? '', origin: url });
}

/** Sends these bytes as they are, and gives all that comes back until the server hangs up. */
export async function sendRaw(port: number, bytes: string): Promise<string> {
  const socket = connect(port, '127.0.0.1');
  await once(socket, 'connect');
  socket.write(bytes);
  // Hanging up on unread bytes is a reset.
  return text(socket).catch(() => '');
}
