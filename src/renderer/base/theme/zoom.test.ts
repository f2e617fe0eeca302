import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage, silenceConsole } from '../../../../test/support/page-globals.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { fontScaleStore, setFontScale } from './zoom.ts';

silenceConsole();

test('the zoom shown ends as the one that the host really has', async (context) => {
  pretendPage(context, { hostAPI: {} });
  const sent: number[] = [];
  context.mock.method(ipcBridge.application.getZoomFactor, 'invoke', async () => 1.1);
  context.mock.method(ipcBridge.application.setZoomFactor, 'invoke', async ({ factor }: { factor: number }) => {
    sent.push(factor);
    if (factor === 0.8) throw new Error('The window is gone');
    return Math.min(factor, 1.2);
  });

  await Promise.all([2, Number.NaN, 1].map(setFontScale));
  assert.deepEqual([sent, fontScaleStore.get()], [[1.3, 0.95, 1], 1]);
  await setFontScale(1.25);
  assert.equal(fontScaleStore.get(), 1.2);
  await setFontScale(0.8);
  assert.equal(fontScaleStore.get(), 1.1);
});
