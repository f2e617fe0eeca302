/*
 * Runs a bridge over the browser transport against faked sockets, requests and timers, with each
 * test playing the server through the newest socket. Where a session is renewed, a real
 * `setImmediate` first lets the pending promises settle, and then the fake clock moves, so a timer
 * that the renewal cancels cannot fire early.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { answerRequests, pretendPageWithSockets, silenceConsole } from '../../../../test/support/page-globals.ts';
import { createBridge } from '../../../common/bridge/bridge.ts';
import { AUTH_EXPIRED_FRAME, LISTEN_TO_FRAME, REMOTE_FAILURE_ANSWER } from '../../../common/bridge/protocol.ts';
import { authStore, updateAuth } from '../auth/session.ts';
import { createBrowserTransport } from './browser.ts';

silenceConsole();

const NOTHING_TOLD = { name: LISTEN_TO_FRAME, data: [] };

/**
 * The sign-in state outlives a test, so it is set back here. Joining the adapter already opens the
 * first socket, so `latest()` has one before anything is emitted.
 */
function openPage(t: TestContext, globals = {}) {
  updateAuth({ status: 'checking' });
  const network = pretendPageWithSockets(t, globals);
  const bridge = createBridge();
  const transport = createBrowserTransport();
  bridge.adapter(transport);
  return { ...network, bridge, transport };
}

test('early events wait for the socket and keep their order, and a ping gets its pong', (t) => {
  const { bridge, latest } = openPage(t);
  bridge.emit('a');
  bridge.emit('b', 2);
  latest().accept();
  latest().receive({ name: 'ping' });
  // The fake clock has not moved yet, hence 0.
  const pong = { name: 'pong', data: { timestamp: 0 } };
  assert.deepEqual(latest().sent, [NOTHING_TOLD, { name: 'a' }, { name: 'b', data: 2 }, pong]);
});

test('only a connection that lasted starts the back-off anew', (t) => {
  const { latest, measureReconnectMs } = openPage(t);
  // Each wait doubles the next, up to 8000. Lives of 0 and 2000 ms fall short of the 5000 that
  // count as stable; the last, of 6000, brings back 500.
  const waits = [0, 2000, 2000, 2000, 2000, 2000, 6000].map((lifeMs) => {
    latest().accept();
    t.mock.timers.tick(lifeMs);
    return measureReconnectMs();
  });
  assert.deepEqual(waits, [500, 1000, 2000, 4000, 8000, 8000, 500]);
});

test('a session that cannot be renewed leads to the sign-in, which connects again', async (t) => {
  const { bridge, transport, latest, sockets } = openPage(t);
  answerRequests(t, () => new Response('', { status: 401 }));
  latest().accept();
  latest().receive({ name: AUTH_EXPIRED_FRAME });
  // The socket is closed by now, so this is queued. The end of the session empties the queue, and
  // the next socket sends just its opening frame.
  bridge.emit('of the old session');
  await setImmediate();
  t.mock.timers.tick(60_000);
  assert.deepEqual([authStore.get().status, sockets.length], ['unauthenticated', 1]);

  transport.reconnect();
  latest().accept();
  assert.deepEqual([sockets.length, latest().sent], [2, [NOTHING_TOLD]]);
});

test('a session that nobody can judge, since the network has gone too, does not lead to the sign-in', async (t) => {
  const { latest, sockets } = openPage(t);
  answerRequests(t, () => new Response('', { status: 502 }));
  latest().accept();
  latest().receive({ name: AUTH_EXPIRED_FRAME });
  await setImmediate();
  t.mock.timers.tick(60_000);
  // A 502 does not end the session, so a second socket opens at once and the state stays as it
  // was.
  assert.deepEqual([authStore.get().status, sockets.length], ['checking', 2]);
});

test('a refused socket leads to the sign-in when the session has ended, and is tried again when nobody answers', async (t) => {
  const { latest, sockets } = openPage(t);
  const requests = answerRequests(t, () => {
    if (requests.length === 1) throw new Error('Offline');
    return new Response('', { status: 401 });
  });
  // Closed before it was accepted, so the session is checked. The first check fails and the 500 ms
  // wait opens a second socket; the next gets a 401, which cancels the wait, so no third follows.
  latest().close();
  await setImmediate();
  t.mock.timers.tick(5_000);
  assert.deepEqual([authStore.get().status, sockets.length], ['checking', 2]);
  latest().close();
  await setImmediate();
  t.mock.timers.tick(60_000);
  assert.deepEqual([authStore.get().status, sockets.length], ['unauthenticated', 2]);
});

test('under remote access the allowed calls are plain requests that always get an answer', async (t) => {
  const { bridge, latest } = openPage(t, { __orvelRemoteAccess: true });
  const requests = answerRequests(t, () =>
    requests.length === 1 ? Response.json({ data: { ok: true } }) : new Response('', { status: 403 }),
  );
  latest().accept();
  assert.deepEqual(await bridge.invoke('media.quote', { count: 1 }), { ok: true });
  assert.deepEqual(await bridge.invoke('media.jobs'), REMOTE_FAILURE_ANSWER);
  assert.deepEqual(requests[0]?.body, { name: 'media.quote', data: { count: 1 } });
  // This name goes over the socket: the requests stay at 2, and its frame follows the opening one.
  void bridge.invoke('update.check');
  assert.deepEqual([requests.length, latest().sent.length], [2, 2]);
});
