/*
 * Plays through visits to the tabs of two chats and checks which documents stay open, and in what
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changePreview } from '../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../state/preview-tabs/tab.ts';
import { openDocuments, updateOpenDocuments } from './open-documents.ts';

/**
 * Each letter of `names` is the id of a tab. Returns the ids of the open documents, the latest
 * last.
 */
function show(scopeKey: string, names: string, activeTabId: string, isOpen = true): string {
  const content_type: PreviewTab['content_type'] = 'pdf';
  const tabs = [...names].map((id) => ({
    id,
    title: id,
    content: '',
    originalContent: '',
    content_type,
    isDirty: false,
  }));
  changePreview({ scopeKey, tabs, activeTabId, isOpen });
  // Called by hand, as no `DocumentsHost` is mounted to subscribe it.
  updateOpenDocuments();
  return openDocuments
    .get()
    .map(({ tab }) => tab.id)
    .join('');
}

test('the five documents looked at last stay open, also those of other chats, until their tabs are closed', () => {
  assert.equal(show('one', 'abc', 'a', false), '');
  for (const id of 'abca') show('one', 'abc', id);
  assert.equal(show('two', 'xyz', 'x'), 'bcax');
  for (const id of 'yz') show('two', 'xyz', id);
  // The sixth document, z, pushed out b. Now y goes because its tab is closed, and the closed
  // panel adds nothing.
  assert.equal(show('two', 'xz', 'z', false), 'caxz');
  assert.equal(show('one', 'ab', 'b'), 'axzb');
});
