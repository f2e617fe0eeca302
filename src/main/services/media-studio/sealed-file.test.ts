import assert from 'node:assert/strict';
import { readdirSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { openSealedFile } from './sealed-file.ts';

const NAME = 'profiles.enc.json';

for (const damaged of ['secret.key', NAME]) {
  test(`with a damaged ${damaged} all is entered anew, and what was there is kept`, async () => {
    using folder = createTemporaryFolder();
    await openSealedFile(folder.path, NAME).write(['former']);
    truncateSync(join(folder.path, damaged), 20);

    const file = openSealedFile(folder.path, NAME);
    assert.equal(await file.read(), undefined);
    await file.write(['anew']);
    assert.deepEqual(await openSealedFile(folder.path, NAME).read(), ['anew']);
    assert.ok(readdirSync(folder.path).some((name) => name.startsWith(`${damaged}.damaged-`)));
  });
}
