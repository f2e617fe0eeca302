import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { changeClientSetting } from './client-setting.ts';

silenceConsole();

test('a change whose answer is lost gives way to the next one', async (t) => {
  const firstPut = Promise.withResolvers<AbortController>();
  let latest = new AbortController();
  t.mock.method(AbortSignal, 'timeout', () => {
    latest = new AbortController();
    return latest.signal;
  });
  const stored: unknown[] = [];
  t.mock.method(globalThis, 'fetch', async (_url: string, { method, body, signal }: RequestInit) => {
    if (method !== 'PUT') return Response.json({ data: {} });
    stored.push(JSON.parse(String(body)));
    if (stored.length > 1) return Response.json({});
    firstPut.resolve(latest);
    return new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  });

  const lost = assert.rejects(changeClientSetting('pinned', () => ['a']));
  const next = changeClientSetting('pinned', () => ['b']);
  (await firstPut.promise).abort();
  await Promise.all([lost, next]);
  assert.deepEqual(stored, [{ pinned: ['a'] }, { pinned: ['b'] }]);
});
