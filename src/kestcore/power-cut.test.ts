import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { startScriptedBackend } from '../../test/support/scripted-backend.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';

/** Copies the database whenever the backend has it flushed: more than the last copy a power cut might not leave. */
const KEEP_FLUSHED = `
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  let count = 0;
  fs.fdatasyncSync = (file) => {
    const log = fs.readlinkSync('/proc/self/fd/' + file);
    const copy = log.replace(/kestcore.db-wal$/, 'flushed-' + String(++count).padStart(4, '0'));
    fs.copyFileSync(log, copy + '.db-wal');
    fs.copyFileSync(log.replace(/-wal$/, ''), copy + '.part');
    fs.renameSync(copy + '.part', copy + '.db');
  };
  syncBuiltinESMExports();`;

test('a chat, a message and the end of a turn outlive a power cut from the moment on in which they are told', {
  skip: process.platform !== 'linux',
}, async () => {
  using folder = createTemporaryFolder();
  const hook = `--import=data:text/javascript,${encodeURIComponent(KEEP_FLUSHED)}`;
  await using backend = await startScriptedBackend({ dataDir: folder.path, env: { NODE_OPTIONS: hook } });

  function countFlushed(table: string, condition: string): unknown {
    const last = readdirSync(folder.path).findLast((name) => /^flushed-.*\.db$/.test(name)) ?? '';
    const database = new DatabaseSync(join(folder.path, last));
    try {
      return database.prepare(`SELECT count(*) AS count FROM ${table} WHERE ${condition}`).get()?.count;
    } finally {
      database.close();
    }
  }

  const chat = await backend.openChat();
  assert.equal(countFlushed('conversations', `id = '${chat.id}'`), 1);
  const sent = await chat.send('say pear');
  assert.equal(countFlushed('messages', `id = '${sent.msg_id}'`), 1);
  await chat.outcomeOf(sent);
  assert.equal(countFlushed('messages', `content LIKE '%"pear"%'`), 1);
  assert.equal(countFlushed('open_turns', 'true'), 0);
});
