/*
 * Checks that changes to client settings keep their order and survive slow or lost answers and
 * concurrent rereads. Each test replaces the global fetch and holds an answer back with a promise,
 * so the overlap is forced rather than left to timing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { changeClientSetting, rereadClientSettings, storeClientSetting } from './client-setting.ts';

silenceConsole();

test('a change whose answer is lost gives way to the next one', async (t) => {
  // Hands the test the controller behind the first PUT's timeout once that request is under way.
  const firstPut = Promise.withResolvers<AbortController>();
  let latest = new AbortController();
  // Replaces the real timeout with a signal that the test aborts by hand, so nobody waits for the
  // clock.
  t.mock.method(AbortSignal, 'timeout', () => {
    latest = new AbortController();
    return latest.signal;
  });
  const stored: unknown[] = [];
  t.mock.method(globalThis, 'fetch', async (_url: string, { method, body, signal }: RequestInit) => {
    if (method !== 'PUT') return Response.json({ data: {} });
    stored.push(JSON.parse(String(body)));
    // Only the first PUT hangs until its signal aborts; the second is answered at once.
    if (stored.length > 1) return Response.json({});
    firstPut.resolve(latest);
    return new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  });

  // The rejection is awaited through the assertion from the start, so it is handled whenever it
  // comes.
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
    // Recorded only after the wait: if the second PUT overtook the slow first one, false would
    // come before true in the list.
    stored.push(JSON.parse(String(body)));
    return Response.json({});
  });
  const changes = [storeClientSetting('awake', true), storeClientSetting('awake', false)];
  // Gives the first request time to reach the held answer before it is released.
  await new Promise(setImmediate);
  slow.resolve();
  await Promise.all(changes);
  assert.deepEqual(stored, [{ awake: true }, { awake: false }]);
});

test('what another window has changed or removed is taken over, but not over what is being changed here', async (t) => {
  for (const [key, value] of Object.entries({ size: 14, sound: true, awake: false }))
    configService.setLocal(key, value);
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<Response>();
  t.mock.method(globalThis, 'fetch', () => {
    asked.resolve();
    return answer.promise;
  });
  const reread = rereadClientSettings();
  // The local change has to fall between the request and its answer, so the test waits until the
  // request is out.
  await asked.promise;
  configService.setLocal('awake', true);
  // The answer changes the size from 14 to 20, leaves out the sound, which removes it, and carries
  // an old value for awake, which must not replace the local true.
  answer.resolve(Response.json({ data: { size: 20, awake: false } }));
  await reread;
  assert.deepEqual(['size', 'sound', 'awake'].map(configService.get), [20, undefined, true]);
});
