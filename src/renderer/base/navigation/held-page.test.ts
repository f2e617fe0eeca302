import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage } from '../../../../test/support/page-globals.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { holdPage, listenToHistorySteps } from './held-page.ts';

test('the router hears nothing of a step back that only closed what hid the page', async (t) => {
  const page = new EventTarget();
  const state = { idx: 1 };
  function go(distance: number): void {
    state.idx += distance;
    setImmediate(() => page.dispatchEvent(new Event('popstate')));
  }
  pretendPage(t, { history: { state, go }, addEventListener: page.addEventListener.bind(page) });
  const step = t.mock.fn();
  page.addEventListener('popstate', step);
  listenToHistorySteps();
  const router = t.mock.fn();
  page.addEventListener('popstate', router);

  const release = holdPage(() => {
    queueMicrotask(release);
    return true;
  });
  go(-1);
  await waitFor('the step and its undoing', () => step.mock.callCount() === 2);
  assert.deepEqual([state.idx, router.mock.callCount()], [1, 0]);
  go(-1);
  await waitFor('another step', () => step.mock.callCount() === 3);
  assert.deepEqual([state.idx, router.mock.callCount()], [0, 1]);
});
