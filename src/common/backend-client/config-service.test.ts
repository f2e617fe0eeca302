/*
 * Checks the settings service against faked backend answers: sharing and retrying a load, writing
 * through, and guarding lists. Each test makes its own service, so no cache or load state carries
 * over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests } from '../../../test/support/page-globals.ts';
import { createConfigService } from './config-service.ts';

test('waiting callers share one load, and a failed load is tried again', async (t) => {
  const settings = createConfigService();
  // The callback runs when a request arrives and counts that request too, so the first gets the
  // 502 and later ones the settings.
  const requests = answerRequests(t, () =>
    requests.length === 1 ? new Response('away', { status: 502 }) : Response.json({ data: { language: 'fa-IR' } }),
  );
  await assert.rejects(Promise.all([settings.whenReady(), settings.whenReady()]), /\(502\): away/);
  assert.equal(settings.get('language'), undefined);
  await Promise.all([settings.whenReady(), settings.whenReady()]);
  assert.equal(settings.get('language'), 'fa-IR');
  assert.equal(requests.length, 2);
});

test('a write shows at once and stays when the backend refuses it', async (t) => {
  const settings = createConfigService();
  const requests = answerRequests(t, () => new Response('full', { status: 500 }));
  const seen: unknown[] = [];
  settings.subscribe('a', (value) => seen.push(value));

  const writing = settings.setBatch({ a: 1, b: 2 });
  // `setBatch` tells subscribers before its first `await`, so the value is seen while the request
  // is still under way.
  assert.deepEqual(seen, [1]);
  await assert.rejects(writing, { message: 'ConfigService PUT /api/settings/client failed (500): full' });
  assert.equal(settings.get('b'), 2);
  await assert.rejects(settings.remove('a'));
  assert.deepEqual(seen, [1, undefined]);
  // Removal sends `null`, because JSON would drop a key whose value is `undefined`.
  assert.deepEqual(
    requests.map(({ body }) => body),
    [{ a: 1, b: 2 }, { a: null }],
  );
});

test('a list is not written over a stored one that was never read', async (t) => {
  const settings = createConfigService();
  const requests = answerRequests(t, () => Response.json({ data: {} }));
  // An empty list is refused as well, and before any request leaves.
  await assert.rejects(settings.set('theme.userThemes', []), /before the settings are loaded/);
  assert.equal(requests.length, 0);
  await settings.initialize();
  await settings.set('theme.userThemes', []);
});
