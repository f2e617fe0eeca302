import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../test/support/english.ts';
import { offerRequest } from './contents.ts';

for (const { name, title, description, detail } of [
  { name: 'is its own title', title: 'rm -rf build', detail: 'rm -rf build' },
  { name: 'has a title', title: 'Clean up', detail: 'rm -rf build' },
  { name: 'has a reason', title: 'rm -rf build', description: 'To start anew', detail: 'To start anew\nrm -rf build' },
]) {
  test(`the bubble shows a command that ${name}`, () => {
    const command = 'rm -rf build';
    const request = { id: '1', call_id: '1', title, description, action: 'exec', command };
    const confirmation = { ...request, options: [{ label: 'Yes', value: 'yes' }] };
    assert.equal(offerRequest({ conversationId: '1', confirmation }, () => {}, t).detail, detail);
  });
}
