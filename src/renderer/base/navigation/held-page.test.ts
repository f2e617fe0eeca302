import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { pretendPage } from '../../../../test/support/page-globals.ts';
import { holdPage, listenToHistorySteps } from './held-page.ts';

test('the router hears nothing of a step back that only closed what hid the page', async (t) => {
  const page = new EventTarget();
  const state = { idx: 1 };
  function go(distance: number): void {
    state.idx += distance;
    setImmediate(() => page.dispatchEvent(new Event('popstate')));
  }
  pretendPage(t, { history: { state, go }, addEventListener: page.addEventListener.bind(page) });
  listenToHistorySteps();
  const router = t.mock.fn();
  page.addEventListener('popstate', router);

  const release = holdPage(() => {
    queueMicrotask(release);
    return true;
  });
  go(-1);
  await setTimeout(20);
  assert.deepEqual([state.idx, router.mock.callCount()], [1, 0]);
  go(-1);
  await setTimeout(20);
  assert.deepEqual([state.idx, router.mock.callCount()], [0, 1]);
});
