import assert from 'node:assert/strict';
import { test } from 'node:test';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { createBridge } from '../../../common/bridge/bridge.ts';
import { installMainBridgeAdapter } from './adapter.ts';

const MAX_SIZE = 200;

function setUp() {
  const bridge = createBridge();
  const adapter = installMainBridgeAdapter(bridge, MAX_SIZE);
  function addWindow() {
    const received: unknown[] = [];
    const window = {
      isClosed: false,
      received,
      post: (_text: unknown): unknown => undefined,
      send: (_channel: string, text: unknown) => void received.push(JSON.parse(String(text))),
      handle(_channel: string, handler: (text: unknown) => unknown) {
        window.post = handler;
        return () => {};
      },
    };
    adapter.initMainAdapterWithWindow(window);
    return window;
  }
  return { bridge, first: addWindow(), second: addWindow() };
}

test('an answer reaches only the window that asked; an event reaches every open window', async () => {
  const { bridge, first, second } = setUp();
  bridge.subscribe('secret', () => 42);
  first.post(JSON.stringify({ name: 'subscribe-secret', data: { id: 'k3' } }));
  await waitFor('the answer', () => first.received.length > 0);
  first.isClosed = true;
  bridge.emit('news');
  assert.deepEqual(first.received, [{ name: 'subscribe.callback-secretk3', data: 42 }]);
  assert.deepEqual(second.received, [{ name: 'news' }]);
  assert.throws(() => second.post('{rubbish'));
});

test('an event one character over the limit is replaced by a notice', (t) => {
  t.mock.method(console, 'error', () => {});
  const { bridge, first } = setUp();
  const fitting = 'x'.repeat(MAX_SIZE - JSON.stringify({ name: 'big', data: '' }).length);
  bridge.emit('big', fitting);
  bridge.emit('big', `${fitting}x`);
  assert.deepEqual(first.received, [
    { name: 'big', data: fitting },
    { name: 'bridge:error', data: { originalEvent: 'big', reason: 'payload_too_large', size: MAX_SIZE + 1 } },
  ]);
});
