import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setImmediate as settle } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { pretendPage, silenceConsole } from '../../../../test/support/page-globals.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getCommandQueue } from './engine/registry.ts';

silenceConsole();
mock.method(console, 'info', () => {});
const storage = { getItem: () => null, setItem() {}, removeItem() {} };
const PAGE = { sessionStorage: storage, localStorage: storage };
setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

/** What a chat hands to its queue holds all of its messages. */
function showChat(conversationId: string) {
  const queue = getCommandQueue(conversationId);
  const execute = async () => {};
  queue.setExecutor(execute);
  return { queue, close: queue.open(), chat: new WeakRef(execute) };
}

test('a closed chat is let go as soon as nothing waits in its queue', async (context) => {
  pretendPage(context, PAGE);
  const [done, waiting] = ['done', 'waiting'].map(showChat);
  const item = waiting?.queue.operations.enqueue({ input: 'later', files: [] });
  done?.close();
  waiting?.close();
  await settle();
  collectGarbage();
  assert.deepEqual([done?.chat.deref(), typeof waiting?.chat.deref()], [undefined, 'function']);

  waiting?.queue.operations.remove(item?.id ?? '');
  await settle();
  collectGarbage();
  assert.equal(waiting?.chat.deref(), undefined);
});

test('the last text in the queue of a closed chat is sent, too', async (context) => {
  pretendPage(context, PAGE);
  const sent: string[] = [];
  const queue = getCommandQueue('closed');
  queue.setExecutor(async ({ input }) => void sent.push(input));
  queue.setGate(false);
  const close = queue.open();
  queue.operations.enqueue({ input: 'last', files: [] });
  queue.operations.toggleMode();
  close();
  queue.setGate(true);
  await settle();
  assert.deepEqual(sent, ['last']);
});

test('what is sent now from a queue that waits for the person leaves also when its chat is closed at once', async (context) => {
  pretendPage(context, PAGE);
  const idle = {
    state: 'idle',
    can_send_message: true,
    has_task: true,
    is_processing: false,
    pending_confirmations: 0,
  };
  const runtime = { ...idle, turn_id: null, supports_midturn_delivery: false };
  const conversation = { name: '', type: 'acp', created_at: 0, modified_at: 0, extra: {} } as const;
  context.mock.method(ipcBridge.conversation.get, 'invoke', async ({ id = '' }) => ({ id, ...conversation, runtime }));
  const sent: string[] = [];
  const queues = ['first', 'second'].map((id) => {
    const queue = getCommandQueue(id);
    queue.setExecutor(async ({ input }) => void sent.push(`${input} of the ${id}`));
    const close = queue.open();
    const [, urgent] = ['a', 'b'].map((input) => queue.operations.enqueue({ input, files: [] }));
    queue.operations.prioritize(urgent?.id ?? '');
    close();
    return queue;
  });
  await settle();
  assert.deepEqual(sent, ['b of the first', 'b of the second']);
  assert.deepEqual(
    queues.map(({ shown }) => shown.get().items.map(({ input }) => input)),
    [['a'], ['a']],
  );
});
