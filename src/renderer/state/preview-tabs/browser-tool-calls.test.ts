/*
 * Feeds reports of single tool calls to followBrowserCalls and checks the list of open calls after
 * each. The table holds the ways in which a report may name the browser, and two look-alikes that
 * must not count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AcpToolCallUpdate } from '../../../common/records/tool-call.ts';
import { followBrowserCalls } from './browser-tool-calls.ts';

const report = (update: Partial<AcpToolCallUpdate>) =>
  ({
    type: 'acp_tool_call',
    conversation_id: 'a',
    msg_id: '',
    data: { update: { tool_call_id: '1', ...update } },
  }) as const;

test('an agent’s call is known by its name until it ends, also when its turn is cut off', () => {
  for (const [isBrowser, update] of [
    [true, { title: 'mcp__kestui-browser__click' }],
    [true, { title: 'Tool: kestui-browser/click', kind: 'execute', rawInput: { server: 'kestui-browser' } }],
    [true, { title: 'click({})', tool_call_id: 'mcp_kestui-browser_click__7' }],
    [false, { title: 'mcp__other__click' }],
    [false, { title: 'npx kestui-browser', rawInput: { command: 'npx kestui-browser' } }],
  ] as const) {
    // Taken from the finished report, because one row brings its own id in place of '1'.
    const { tool_call_id } = report(update).data.update;
    const open = followBrowserCalls([], report(update));
    assert.equal(open.length, Number(isBrowser), update.title);
    // Strict equality on arrays compares identity: a report that changes nothing must return the
    // very same list.
    assert.equal(followBrowserCalls(open, report({ tool_call_id, status: 'in_progress' })), open);
    assert.deepEqual(followBrowserCalls(open, report({ tool_call_id, status: 'completed' })), []);
    const finish = { type: 'finish', conversation_id: 'a', msg_id: '', data: null } as const;
    assert.deepEqual(followBrowserCalls(open, finish), []);
    // The end of a turn in conversation b leaves the calls of a open.
    assert.deepEqual(followBrowserCalls(open, { ...finish, conversation_id: 'b' }), open);
  }
});
