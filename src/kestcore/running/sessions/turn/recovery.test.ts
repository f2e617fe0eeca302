import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeFailure } from '../../../base/acp/service.ts';
import type { MessageRow } from '../../../data/messages/service.ts';
import { createTurnCloser } from './recovery.ts';

test('a turn that was cut by a full disk says so as soon as there is room', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const refusal = new Error('database or disk is full');
  const call: MessageRow = {
    id: 'call',
    msg_id: 'call',
    conversation_id: 'chat',
    created_at: 0,
    type: 'acp_tool_call',
    content: { update: { status: 'in_progress' } },
  };
  const rows = new Map([[call.id, call]]);
  let isFull = true;
  function write(change: () => void) {
    if (isFull) throw refusal;
    change();
  }
  const messages = {
    timeOfNext: () => 1,
    insert: (row: MessageRow) => write(() => rows.set(row.id, row)),
    update: (_chat: string, id: string, change: object) => write(() => Object.assign(rows.get(id) ?? {}, change)),
    listTurn: () => [...rows.values()],
    find: (_chat: string, id: string) => rows.get(id),
    append: () => {},
    settle: () => {},
  };
  const parts = { messages, store: { closeTurn: () => {} }, artifacts: { endSlots: () => {} }, sendFrame: () => {} };
  const closer = createTurnCloser(parts, 'chat');
  closer.close('turn', describeFailure(refusal));
  t.mock.timers.tick(5_000);
  assert.throws(closer.catchUp, refusal);

  isFull = false;
  t.mock.timers.tick(5_000);
  const [first, error] = rows.values();
  assert.partialDeepStrictEqual(
    [first?.content, error?.content],
    [{ update: { status: 'failed' } }, { type: 'error', error: { code: 'KESTUI_DISK_FULL' } }],
  );
});
