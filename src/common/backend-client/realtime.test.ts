/*
 * Drives the realtime socket through fake sockets and mocked timers, covering delivery,
 * reconnecting, silent lines and unauthorised closes. The tests open, feed or close the latest
 * fake socket, then compare how many sockets were made and which events were announced.
 * Subscribing or sending is what opens the first socket, so each test does one of these before it
 * touches the network.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { answerRequests, pretendPageWithSockets, silenceConsole } from '../../../test/support/page-globals.ts';
import { createRealtimeSocket, REALTIME_LOST_EVENT, REALTIME_RECONNECTED_EVENT } from './realtime.ts';

silenceConsole();

/**
 * Gives each test a fresh socket with its own listeners and retry counter. Unless the globals say
 * otherwise, the page counts as an ordinary browser.
 */
function openPage(t: TestContext, globals = {}) {
  const network = pretendPageWithSockets(t, globals);
  return { ...network, ...createRealtimeSocket() };
}

test('frames reach their listeners in both spellings, past a listener that fails', (t) => {
  const { wsEmitter, latest } = openPage(t);
  const seen: unknown[] = [];
  // Registered first, so the second listener gets its payloads only if the failure is caught for
  // each listener separately.
  wsEmitter('job').on(() => assert.fail('a broken listener'));
  const stop = wsEmitter('job').on((payload) => seen.push(payload));
  latest().accept();
  // The third frame has a name but no payload and arrives as `undefined`. The last two are
  // dropped: one is not a record, the other has no name.
  for (const frame of [{ name: 'job', data: 1 }, { event: 'job', payload: 2 }, { name: 'job' }, 'job', { data: 3 }]) {
    latest().receive(frame);
  }
  stop();
  latest().receive({ name: 'job', data: 4 });
  assert.deepEqual(seen, [1, 2, undefined]);
  assert.equal(latest().url, 'wss://desk.example:8443/ws');
});

test('a lost socket backs off, and announces once that it stays away, and every open but the first', (t) => {
  const { wsEmitter, wsSend, latest, measureReconnectMs } = openPage(t);
  const [lost, reconnected] = [t.mock.fn(), t.mock.fn()];
  wsEmitter(REALTIME_LOST_EVENT).on(lost);
  wsEmitter(REALTIME_RECONNECTED_EVENT).on(reconnected);
  // The socket is still connecting, and an unsent frame is not queued.
  assert.equal(wsSend('early', 1), false);
  latest().accept();
  assert.equal(wsSend('now', 1), true);

  const waits = Array.from({ length: 7 }, () => measureReconnectMs() / 1000);
  // The delay doubles from 1 s; the sixth would be 32 s and is capped at 30. The loss is announced
  // at the fourth close, when three retries are already counted, and not again until an open
  // resets the counter.
  assert.deepEqual(waits, [1, 2, 4, 8, 16, 30, 30]);
  assert.deepEqual([lost.mock.callCount(), reconnected.mock.callCount()], [1, 0]);
  latest().accept();
  assert.equal(reconnected.mock.callCount(), 1);
  assert.equal(measureReconnectMs(), 1000);
});

test('a first socket that needs a second try announces that something may have been missed', (t) => {
  const { wsEmitter, latest, measureReconnectMs } = openPage(t);
  const reconnected = t.mock.fn();
  wsEmitter(REALTIME_RECONNECTED_EVENT).on(reconnected);
  measureReconnectMs();
  latest().accept();
  assert.equal(reconnected.mock.callCount(), 1);
});

test('a line on which nothing comes any more, as after a sleep, is replaced; one that is pinged is kept', (t) => {
  const { wsEmitter, wsSend, latest, sockets } = openPage(t);
  const lost = t.mock.fn();
  wsEmitter(REALTIME_LOST_EVENT).on(lost);
  wsSend('hello', 1);
  latest().accept();
  // Five minutes pass in total, but never more than one without a frame.
  for (let minute = 0; minute < 5; minute += 1) {
    t.mock.timers.tick(60_000);
    latest().receive({ name: 'ping' });
  }
  assert.equal(sockets.length, 1);
  t.mock.timers.tick(91_000);
  assert.deepEqual([sockets.length, lost.mock.callCount()], [2, 1]);
});

test('a browser that comes to another network does not trust the open line, and misses nothing', (t) => {
  const { wsEmitter, renewWs, latest, sockets } = openPage(t);
  const reconnected = t.mock.fn();
  wsEmitter(REALTIME_RECONNECTED_EVENT).on(reconnected);
  latest().accept();
  renewWs();
  latest().accept();
  // The first open announces a plain connection; the socket remembers it, so the open after the
  // renewal counts as a reconnection.
  assert.deepEqual([sockets.length, reconnected.mock.callCount()], [2, 1]);
});

test('a browser that loses its network tells at once, and tries whether the server is on this machine', (t) => {
  const { wsEmitter, doubtWs, latest, sockets } = openPage(t);
  const lost = t.mock.fn();
  wsEmitter(REALTIME_LOST_EVENT).on(lost);
  latest().accept();
  doubtWs();
  assert.deepEqual([sockets.length, lost.mock.callCount()], [2, 1]);
});

test('a handshake that is neither answered nor refused is given up and tried again', (t) => {
  const { wsSend, sockets } = openPage(t);
  wsSend('hello', 1);
  t.mock.timers.tick(20_000);
  // Lets the first reconnect delay of 1 s run out after the handshake was given up.
  t.mock.timers.tick(1_000);
  assert.equal(sockets.length, 2);
});

test('after an unauthorised close a desktop window tries again', (t) => {
  // A port of 0 is still defined, so the page does not count as a browser and skips the session
  // renewal.
  const { wsSend, measureReconnectMs } = openPage(t, { __backendPort: 0 });
  wsSend('hello', 1);
  assert.equal(measureReconnectMs(1008), 1000);
});

// A renewed session connects again at once, a refused one stops trying, and an unreachable backend
// leads to the usual delayed retry.
for (const [status, socketCount] of [
  [200, 2],
  [401, 1],
  [502, 2],
]) {
  test(`after an unauthorised close a browser whose refresh answers ${status} has made ${socketCount} sockets`, async (t) => {
    const { wsSend, latest, sockets } = openPage(t);
    answerRequests(t, () => new Response('', { status }));
    wsSend('hello', 1);
    latest().close(1008);
    // Lets the answer to the refresh be handled first, so that a retry timer exists before the
    // clock moves.
    await setImmediate();
    t.mock.timers.tick(60_000);
    assert.equal(sockets.length, socketCount);
  });
}
