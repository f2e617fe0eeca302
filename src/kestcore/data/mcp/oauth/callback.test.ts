/*
 * Checks that a foreign state gets 400 without ending the wait, while an error that comes with the
 * right state rejects waitForCode.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startCallback } from './callback.ts';

test('only the browser of our own sign-in is heard, also when the user refuses', async () => {
  using callback = await startCallback();
  assert.equal((await fetch(`${callback.url}?code=forged&state=guessed`)).status, 400);
  await fetch(`${callback.url}?error=access_denied&state=${callback.state}`);
  await assert.rejects(callback.waitForCode(), /access_denied/);
});
