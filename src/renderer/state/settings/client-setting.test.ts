import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { changeClientSetting, storeClientSetting } from './client-setting.ts';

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

test('a switch that is turned back while its first request is slow ends as it stands', async (t) => {
  const slow = Promise.withResolvers<void>();
  const stored: unknown[] = [];
  t.mock.method(globalThis, 'fetch', async (_url: string, { method, body }: RequestInit) => {
    if (method !== 'PUT') return Response.json({ data: {} });
    if (String(body).includes('true')) await slow.promise;
    stored.push(JSON.parse(String(body)));
    return Response.json({});
  });
  const changes = [storeClientSetting('awake', true), storeClientSetting('awake', false)];
  await new Promise(setImmediate);
  slow.resolve();
  await Promise.all(changes);
  assert.deepEqual(stored, [{ awake: true }, { awake: false }]);
});
