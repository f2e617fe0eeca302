import assert from 'node:assert/strict';
import { test } from 'node:test';
import { searchHitToFileItem } from '../../../state/explorer/search-hits.ts';
import { createFileLedger } from './file-ledger.ts';

const file = searchHitToFileItem({ pe_id: 'p', relative_path: 'src/a.ts', name: 'a.ts' });
const [mentioning, silent] = [['src/a.ts'], []];

test('a file that came through its mention goes with it, and can be attached again', () => {
  const ledger = createFileLedger();
  const items = ['/other.txt', file];
  assert.equal(ledger.reconcile(items, mentioning), items);
  assert.deepEqual(ledger.reconcile(items, silent), ['/other.txt']);
  assert.deepEqual(ledger.reconcile([file], silent), [file]);
});

test('a file attached by other means outlives a mention, whichever came first', () => {
  const [before, after] = [createFileLedger(), createFileLedger()];
  before.reconcile([file], silent);
  before.reconcile([file], mentioning);
  after.reconcile([file], mentioning);
  after.noteAttached([file]);
  for (const ledger of [before, after]) assert.deepEqual(ledger.reconcile([file], silent), [file]);
});

test('a file stays attached for as long as the text mentions it', () => {
  const ledger = createFileLedger();
  ledger.reconcile([file], mentioning);
  assert.deepEqual(ledger.reconcile([], mentioning), [file]);
  for (const query of ['src/a.ts.', 'src/a.ts:', 'src/a.ts。', "src/a.ts's", 'src/a.ts”)']) {
    assert.deepEqual(ledger.reconcile([file], [query]), [file], query);
  }
});

test('a mistyped mention finds its file again once it is put right, and of two namesakes the latest', () => {
  const ledger = createFileLedger();
  const namesake = searchHitToFileItem({ pe_id: 'q', relative_path: 'src/a.ts', name: 'a.ts' });
  ledger.reconcile([file], mentioning);
  assert.deepEqual(ledger.reconcile([file], ['src/a.tsx']), []);
  assert.deepEqual(ledger.reconcile([], mentioning), [file]);
  ledger.reconcile([file], silent);
  ledger.reconcile([namesake], mentioning);
  ledger.reconcile([namesake], silent);
  assert.deepEqual(ledger.reconcile([], mentioning), [namesake]);
});
