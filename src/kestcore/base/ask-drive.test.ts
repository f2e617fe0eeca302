import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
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

test('a drive that was mounted anew is asked again, though the former one never answers', {
  skip: process.platform !== 'linux',
}, async (context) => {
  let mounts = '36 25 0:52 / /home/me/nas rw - fuse.sshfs nas: rw';
  context.mock.method(fs, 'readFileSync', () => mounts);
  syncBuiltinESMExports();
  context.after(() => {
    context.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const never = Promise.withResolvers<string>().promise;
  await assert.rejects(askDrive('/home/me/nas', () => never, 1));
  await assert.rejects(askDrive('/home/me/nas', async () => 'asked too soon'));

  mounts = mounts.replace('36', '37');
  assert.equal(await askDrive('/home/me/nas', async () => 'back'), 'back');
});
