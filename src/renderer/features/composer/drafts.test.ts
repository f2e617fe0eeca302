import assert from 'node:assert/strict';
import { test } from 'node:test';
import { updateAuth, wouldSignOutLoseWords } from '../../base/auth/session.ts';
import { makeLocalFileRef, makeProjectFileRef, makeUploadFileRef } from '../../state/files/file-ref.ts';
import { mergeSelectedFiles, toSelectedFileItems } from '../../state/files/selected-file.ts';
import {
  bringBackShelved,
  getDraftMessage,
  getSendBoxDraft,
  removeDraftAttachments,
  restoreToDraft,
  showFormerPrompt,
  suggestDraftText,
  takeDraftText,
  updateSendBoxDraft,
} from './drafts.ts';
import { sendNamed } from './outgoing.ts';
import { receiveSendBoxPrefills, requestSendBoxPrefill } from './prefill.ts';
import { mergeSendFileRefs } from './send-files.ts';

test('a message that comes back keeps its files and does not replace what was typed since', () => {
  const files = [makeUploadFileRef('/up/a.png'), makeLocalFileRef('/b.txt'), makeProjectFileRef('p', 'src/c.ts')];
  updateSendBoxDraft('back', () => ({ content: 'newer', uploadFile: ['/up/a.png'] }));
  restoreToDraft('back', { input: 'first', files });
  const { content, uploadFile, atPath } = getSendBoxDraft('back');
  assert.equal(content, 'first\n\nnewer');
  assert.deepEqual(mergeSendFileRefs(uploadFile, atPath), files);
});

test('files attached while a send is on its way stay attached', () => {
  const sent = { atPath: toSelectedFileItems(['/a']), uploadFile: ['/up/1'] };
  updateSendBoxDraft('sent', () => ({ atPath: [...sent.atPath, '/b'], uploadFile: ['/up/1', '/up/2'] }));
  removeDraftAttachments('sent', sent);
  assert.deepEqual(getSendBoxDraft('sent'), { content: '', atPath: ['/b'], uploadFile: ['/up/2'], sessions: [] });
});

test('a file is attached once, as the fuller of its two forms', () => {
  const items = toSelectedFileItems(['a.txt']);
  assert.deepEqual(mergeSelectedFiles(['a.txt'], items), items);
  assert.equal(mergeSelectedFiles(items, ['a.txt', '']), items);
});

test('a prefill waits for its composer and arrives once', () => {
  const heard: string[] = [];
  requestSendBoxPrefill('a', 'early');
  const leaveOld = receiveSendBoxPrefills('a', (prompt) => heard.push(`old ${prompt}`));
  receiveSendBoxPrefills('a', (prompt) => heard.push(`new ${prompt}`));
  leaveOld();
  requestSendBoxPrefill('a', 'late');
  assert.deepEqual(heard, ['old early', 'new late']);
});

test('a draft outlives a lapsed session, but never reaches the next user', () => {
  updateAuth({ user: { id: 'ann' }, status: 'authenticated' });
  updateSendBoxDraft('private', () => ({ content: 'secret' }));
  updateAuth({ user: null, status: 'unauthenticated' });
  updateAuth({ user: { id: 'ann' }, status: 'authenticated' });
  assert.equal(getSendBoxDraft('private').content, 'secret');

  updateAuth({ user: { id: 'bob' } });
  assert.equal(getSendBoxDraft('private').content, '');
});

test('a sign-out asks for a message on its way, too, and a closing tab leaves it to the next one', async () => {
  const isSent = Promise.withResolvers<boolean>();
  updateSendBoxDraft('leaving', () => ({ content: 'on its way' }));
  const sending = sendNamed('leaving', getDraftMessage('leaving'), () => isSent.promise);
  assert.equal(wouldSignOutLoseWords(), true);
  isSent.resolve(true);
  await sending;
  assert.equal(wouldSignOutLoseWords(), false);
});

test('a message on its way is taken along from a chat that is gone, and does not come back there', async () => {
  updateSendBoxDraft('gone', () => ({ content: 'on its way' }));
  const isSent = Promise.withResolvers<boolean>();
  const sending = sendNamed('gone', getDraftMessage('gone'), () => isSent.promise);
  updateSendBoxDraft('gone', () => ({ content: 'next' }));
  assert.equal(takeDraftText('gone'), 'on its way\n\nnext');
  isSent.resolve(false);
  await sending;
  assert.equal(getSendBoxDraft('gone').content, '');
});

test("a suggested text takes the place of another one, and never of the person's own words", () => {
  suggestDraftText('leader', 'Hold a debate');
  suggestDraftText('leader', 'Ask three experts');
  assert.equal(getSendBoxDraft('leader').content, 'Ask three experts');
  updateSendBoxDraft('leader', () => ({ content: 'The pears are' }));
  suggestDraftText('leader', 'Hold a debate');
  assert.equal(getSendBoxDraft('leader').content, 'The pears are\nHold a debate');
});

test('what was being written comes back beside what has been made of a former prompt', () => {
  const own = { content: 'own', atPath: ['/own.txt'], uploadFile: ['/up/own.png'], sessions: [], quote: 'Why?' };
  const prompt = { content: 'former', atPath: ['/former.txt'], uploadFile: [], sessions: [] };
  for (const [made, content, atPath] of [
    ['former', 'own', ['/own.txt', '/new.txt']],
    ['', 'own', ['/own.txt', '/new.txt']],
    // Undo has brought the words back.
    ['own', 'own', ['/own.txt', '/new.txt']],
    ['former, but', 'former, but\n\nown', ['/own.txt', '/former.txt', '/new.txt']],
  ] as const) {
    updateSendBoxDraft(made, () => own);
    showFormerPrompt(made, prompt, own);
    const shelved = { ...own, prompt: 'former', files: prompt.atPath };
    assert.deepEqual(getSendBoxDraft(made), { ...prompt, quote: undefined, shelved });
    updateSendBoxDraft(made, ({ atPath }) => ({
      content: made,
      atPath: [...atPath, '/new.txt'],
      uploadFile: ['/up/new.png'],
    }));
    bringBackShelved(made);
    const uploadFile = ['/up/own.png', '/up/new.png'];
    assert.deepEqual(getSendBoxDraft(made), { ...own, content, atPath, uploadFile, shelved: undefined });
  }
});
