import assert from 'node:assert/strict';
import { test } from 'node:test';
import { searchHitToFileItem } from '../../../state/explorer/search-hits.ts';
import { createFileLedger } from './file-ledger.ts';

const file = searchHitToFileItem({ pe_id: 'p', relative_path: 'src/a.ts', name: 'a.ts' });
const [mentioning, silent] = [new Set(['src/a.ts']), new Set<string>()];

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
});
