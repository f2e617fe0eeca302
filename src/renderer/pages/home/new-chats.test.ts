import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { parseGuidRouteState } from '../../base/navigation/route-state.ts';
import { getSendBoxDraft, updateSendBoxDraft } from '../../features/composer/drafts.ts';
import { beginChat, bringBack, changeChat, newChats, openChat, refuseChat, replaceText } from './new-chats.ts';

const open = (state?: unknown, isArrival = false) => openChat(parseGuidRouteState(state), isArrival);
const getShownId = () => newChats.get().shown.id;
const write = (content: string) => updateSendBoxDraft(getShownId(), () => ({ content }));
const send = () => changeChat(getShownId(), ({ id }) => ({ sent: { draft: getSendBoxDraft(id), isWaiting: false } }));

function read() {
  const { shown, others } = newChats.get();
  const { content, uploadFile } = getSendBoxDraft(shown.id);
  return { content, files: uploadFile, dir: shown.dir, others: others.map(({ id }) => getSendBoxDraft(id).content) };
}

beforeEach(() => {
  newChats.update(({ shown }) => ({ shown: { ...shown, isBegun: true }, others: [] }));
  open();
  updateSendBoxDraft(getShownId(), () => ({ content: 'abc', uploadFile: ['/a'] }));
  changeChat(getShownId(), () => ({ dir: '/old' }));
});

const LEFT = { content: 'abc', files: ['/a'], dir: '/old', others: [] };
const NEW = { content: '', files: [], dir: '', others: ['abc'] };

for (const [name, state, isArrival, expected] of [
  ['coming back finds the chat again', undefined, true, LEFT],
  ['a new chat starts empty, also from another page', { resetAssistant: true }, true, NEW],
  ['a chat with another assistant starts empty', { selectedAssistantId: 'b' }, true, NEW],
  ['a new chat in a project starts empty, too', { workspace: '/new' }, true, { ...NEW, dir: '/new' }],
  [
    'a prefill takes the place of the chat',
    { prefillPrompt: 'hi', prefillFiles: ['/b', 7] },
    true,
    { ...NEW, content: 'hi', files: ['/b'] },
  ],
  [
    'a preserving prefill is appended',
    { prefillPrompt: 'hi', preservePrefillDraft: true },
    false,
    { ...LEFT, content: 'abc\nhi' },
  ],
] as const) {
  test(name, () => {
    open(state, isArrival);
    assert.deepEqual(read(), expected);
  });
}

test('words that another page wrote are not carried into the next visit', () => {
  open({ prefillPrompt: 'hi' });
  open(undefined, true);
  assert.deepEqual(read(), NEW);
});

test('a report that the person has written is still there after a look at another page', () => {
  open({ prefillPrompt: 'It broke', hasOwnWords: true });
  open(undefined, true);
  assert.equal(read().content, 'It broke');
});

test('a text that is set aside comes back in exchange for the next one, and takes the place of a former one', () => {
  const [aside] = [newChats.get().shown];
  open();
  write('next');
  bringBack(aside);
  assert.deepEqual(read(), { ...LEFT, others: ['next'] });
  open();
  assert.deepEqual(read(), NEW);
});

test('an example that was only taken waits for who looks elsewhere, and pushes out no text that was set aside', () => {
  replaceText('Explain this', []);
  replaceText('Clean this up', []);
  open(undefined, true);
  assert.deepEqual(read(), { ...LEFT, content: 'Clean this up', others: ['abc'] });
  open();
  assert.deepEqual(read(), NEW);
  replaceText('Explain this', []);
  write('Explain this to a child');
  open();
  assert.deepEqual(read(), { ...NEW, others: ['Explain this to a child'] });
});

test('the newest text outlives the older ones that a former version had set aside', () => {
  newChats.update(({ shown, others }) => ({ shown, others: [...others, { ...shown, id: 'older', isUnseen: true }] }));
  updateSendBoxDraft('older', () => ({ content: 'older' }));
  write('newest');
  const [older] = newChats.get().others;
  assert.ok(older);
  bringBack(older);
  open();
  assert.deepEqual(read().others, ['newest', 'older']);
});

test('a message on its way is no text set aside', () => {
  open();
  write('sent');
  send();
  const id = getShownId();
  open(undefined, true);
  write('later');
  open();
  assert.deepEqual(read(), { ...NEW, others: ['sent', 'later'] });
  beginChat(id);
  assert.deepEqual(read(), { ...NEW, others: ['later'] });
  assert.equal(getSendBoxDraft(id).content, 'sent');
});

test('a text that was set aside for a quick question is still there when that has been sent', () => {
  open();
  write('quick');
  send();
  beginChat(getShownId());
  open(undefined, true);
  assert.deepEqual(read(), NEW);
});

test('what could not leave is offered until somebody has seen it', () => {
  send();
  const id = getShownId();
  open();
  refuseChat(id);
  write('next');
  open();
  assert.deepEqual(read(), { ...NEW, others: ['abc', 'next'] });
});

test('an example that could not leave is offered, too', () => {
  open();
  replaceText('Explain this', []);
  send();
  const id = getShownId();
  open();
  refuseChat(id);
  open();
  assert.deepEqual(read(), { ...NEW, others: ['abc', 'Explain this'] });
});

test('the next visit begins another chat once the conversation exists', () => {
  const id = getShownId();
  beginChat(id);
  open(undefined, true);
  assert.deepEqual(read(), { ...NEW, others: [] });
  assert.equal(getSendBoxDraft(id).content, 'abc');
});
