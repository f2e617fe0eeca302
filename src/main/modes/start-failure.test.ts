import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findReason } from './start-failure.ts';

const failure = (fields: object, cause?: unknown) => Object.assign(new Error('no', { cause }), fields);

for (const [error, key, path] of [
  [failure({ code: 'EROFS', path: '/data' }), 'startFailure.notWritable', '/data'],
  [failure({ code: 'ENOENT', syscall: 'mkdir', path: '/data' }), 'startFailure.notWritable', '/data'],
  [failure({ code: 'EACCES', address: '/data/instance.sock' }), 'startFailure.notWritable', '/data/instance.sock'],
  [failure({ code: 'EADDRINUSE' }), 'startFailure.noPort'],
  [failure({ code: 'NO_WINDOW' }), 'startFailure.serverRuns'],
  [failure({ code: 'BROWSER_FAILED' }), 'startFailure.noBrowser'],
  [failure({ code: 'BROWSER_FAILED' }, failure({ code: 'ENOSPC' })), 'backendStartup.diskFull.description'],
  [failure({}), 'startFailure.other'],
] as const) {
  test(`${JSON.stringify(error)} is told as "${key}"`, () => {
    const reason = findReason(error, undefined);
    assert.equal(reason.key, key);
    if (path) assert.deepEqual(reason.values, { path });
  });
}
