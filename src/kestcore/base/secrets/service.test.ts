import assert from 'node:assert/strict';
import { truncateSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createSecrets } from './service.ts';

test('after its key file was damaged, a data folder asks for its secrets anew and keeps the next ones', () => {
  using folder = createTemporaryFolder();
  const former = createSecrets(folder.path).seal('sk-former');
  truncateSync(join(folder.path, 'secret.key'), 16);

  const sealed = createSecrets(folder.path).seal('sk-next');
  assert.equal(createSecrets(folder.path).open(sealed), 'sk-next');
  assert.throws(() => createSecrets(folder.path).open(former), { message: /Enter it again/ });
});
