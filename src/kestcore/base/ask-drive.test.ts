import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askDrive } from './ask-drive.ts';

test('a drive that does not answer is waited for once, and asked again when it is back', async () => {
  const late = Promise.withResolvers<string>();
  const silence = { code: 'ETIMEDOUT', message: /\/gone/ };
  await assert.rejects(
    askDrive('/gone', () => late.promise, 1),
    silence,
  );
  await assert.rejects(
    askDrive('/gone', () => assert.fail('asked again')),
    silence,
  );
  assert.equal(await askDrive('/here', async () => 'here'), 'here');

  late.resolve('late');
  await late.promise;
  assert.equal(await askDrive('/gone', async () => 'back'), 'back');
});
