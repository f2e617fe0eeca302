/*
 * Joins one host bridge to several window bridges in memory, with plain function calls as the
 * transport. A window's request enters the host together with that window's own `receive` as the
 * reply route, while events that the host emits go to all windows. Each window records the names
 * of what reaches it, so tests can also check what it did not get.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createBridge, type LocalEmitter } from './bridge.ts';
import { BRIDGE_ERROR_EVENT, isProviderRequest } from './protocol.ts';

mock.method(console, 'error', () => {});
mock.method(console, 'warn', () => {});

/** A host whose events reach all windows, and whose answers go back to the one that asked. */
function createHost() {
  const host = createBridge();
  const windows: LocalEmitter[] = [];
  // Filled when `host.adapter` calls `on`, which happens before a window can be opened.
  let hostSide: LocalEmitter | undefined;
  host.adapter({
    emit(name, data) {
      for (const window of windows) window.emit(name, data);
    },
    on(local) {
      hostSide = local;
    },
  });

  function openWindow() {
    const window = createBridge();
    const heard: string[] = [];
    let windowSide: LocalEmitter | undefined;
    function receive(name: string, data: unknown): void {
      // Recorded before delivery, so events without a listener count too.
      heard.push(name);
      windowSide?.emit(name, data);
    }
    window.adapter({
      // Passing `receive` as the third argument sends answers to this window alone; without it,
      // they would go out through the host's broadcast.
      emit: (name, data) => hostSide?.emit(name, data, receive),
      on(local) {
        windowSide = local;
      },
    });
    windows.push({ emit: receive });
    // The bridge's methods are closures that do not use `this`, so they still work after the
    // spread.
    return { ...window, heard };
  }
  return { host, openWindow };
}

test('concurrent calls each get their own answer, and other windows hear none', async () => {
  const { host, openWindow } = createHost();
  const [asking, other] = [openWindow(), openWindow()];
  host.buildProvider<number, number>('double').provider(async (value) => {
    // Holds back the first call so that the second is answered first; matching by order of arrival
    // would give [4, 2].
    if (value === 1) await setImmediate();
    return value * 2;
  });
  assert.deepEqual(await Promise.all([asking.invoke('double', 1), asking.invoke('double', 2)]), [2, 4]);
  assert.deepEqual(other.heard, []);
});

test('a call fails at once when its provider fails or is missing', async () => {
  const { host, openWindow } = createHost();
  const window = openWindow();
  const dispose = host.subscribe('copy', () => {
    throw new Error('disk full');
  });
  await assert.rejects(window.invoke('copy'), /disk full/);
  dispose();
  // With the handler gone nobody listens for the request, and the host's `receive` sends the
  // refusal itself.
  await assert.rejects(window.invoke('copy'), /No provider/);
  await assert.rejects(host.invokeLocal('copy'), /No provider/);
  await assert.rejects(createBridge().invoke('copy'), /no transport/);
});

test('a call fails when its answer was too large to send', async () => {
  const window = createBridge();
  let local: LocalEmitter | undefined;
  window.adapter({
    on(emitter) {
      local = emitter;
    },
    emit(_name, request) {
      assert.ok(isProviderRequest(request));
      // The notice arrives while `invoke` is still sending, so this also needs its listeners to be
      // in place before the send.
      local?.emit(BRIDGE_ERROR_EVENT, { originalEvent: `subscribe.callback-read${request.id}` });
    },
  });
  await assert.rejects(window.invoke('read'), /too large/);
});

test('an endpoint keeps only its latest handler', async () => {
  const { host, openWindow } = createHost();
  const window = openWindow();
  const endpoint = host.buildProvider<string>('name');
  endpoint.provider(() => 'first');
  endpoint.provider(() => 'second');
  assert.equal(await window.invoke('name'), 'second');
  // Two live handlers would both answer, and `invoke` would hide the second answer; the count
  // reveals it.
  assert.equal(window.heard.length, 1);
});

test('a listener added twice is called twice, and a disposer removes one registration', () => {
  const { host, openWindow } = createHost();
  const window = openWindow();
  const listener = mock.fn();
  const dispose = window.on('tick', listener);
  window.on('tick', listener);
  host.emit('tick');
  dispose();
  host.emit('tick');
  window.off('tick', listener);
  host.emit('tick');
  // The three ticks reach two, one and no registrations: 2 + 1 + 0 = 3.
  assert.equal(listener.mock.callCount(), 3);
});

test('an interceptor holds events back, but never calls', async () => {
  const { host, openWindow } = createHost();
  const window = openWindow();
  const seen: unknown[] = [];
  host.subscribe('ping', () => 'pong');
  window.on('update.open', (data) => seen.push(data));
  window.intercept(({ data }) => (data === 'allowed' ? undefined : Promise.reject(new Error('refused'))));

  host.emit('update.open', 'allowed');
  host.emit('update.open', 'other');
  // With an interceptor present, even an allowed event is delivered only after a promise settles.
  assert.equal(seen.length, 0);
  // The interceptor would reject this request, whose data is not "allowed", if calls went through
  // it.
  assert.equal(await window.invoke('ping'), 'pong');
  await setImmediate();
  assert.deepEqual(seen, ['allowed']);
});
