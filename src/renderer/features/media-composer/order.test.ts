import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changeMediaDraft, getMediaDraft } from './draft.ts';
import { bringBackOrder, orderMedia, settleOrder } from './order.ts';

test('what is being ordered leaves the composer, also when a failed picture is to be edited meanwhile', () => {
  const files = ['/assets/heron.png'];
  changeMediaDraft('chat', { prompt: 'By night', files });
  void orderMedia('chat', { profileId: 'painter', prompt: 'By night', files, count: 1 });
  const id = getMediaDraft('chat').outgoing?.id ?? '';
  const failed = { id: 'failed', kind: 'image', profileId: 'painter', model: 'painter', ratio: '1:1' } as const;
  bringBackOrder('chat', { ...failed, prompt: 'By day', files, count: 1, createdAt: 0, status: 'failed', results: [] });
  settleOrder('chat', [{ id }]);
  assert.equal(getMediaDraft('chat').prompt, '');
});
