/*
 * Checks the preview tabs through the operations that the app calls: opening, replacing, changing
 * scope, storing and saving. Storage is a map in memory, and requests get prepared answers. The
 * store and the left scopes are shared by the whole module, so each test that touches them starts
 * with `begin`. Many expectations rest on stamps: a tab opens with stamp 1, and the prepared disk
 * answers with a higher one.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { answerRequests, pretendPage } from '../../../../test/support/page-globals.ts';
import { makeLocalFileRef } from '../files/file-ref.ts';
import { markIfChanged, saveContent, showLiveContent } from './disk.ts';
import { getFileTypeInfo, getPreviewContentType } from './file-types.ts';
import { closeTab, openBrowserTab, openPreview, switchTab, updateContent, updateTab } from './operations.ts';
import { openRequested } from './requests.ts';
import { listRunningPages } from './running-pages.ts';
import { closePreviewIfScopeChanged, getPreviewScopeKey, persistCurrentScope } from './scope.ts';
import { changePreview, clearPreviewForScope, previewStore } from './store.ts';
import { leftScopes } from './tabs/left-scopes.ts';
import { loadPreviewState } from './tabs/persisted.ts';

const tabs = () => previewStore.get().tabs;
const contents = () => tabs().map(({ content }) => content);
/**
 * The name serves as the file's identity: two calls with the same name mean the same file, also
 * with different stamps.
 */
const file = (name: string, lastModified = 1) => ({ fileRef: makeLocalFileRef(`/${name}`), lastModified });

/**
 * Resets what the test before has left and hands out the storage, so that a test can read it,
 * rewrite it or make it fail.
 */
function begin(context: TestContext) {
  const items = new Map<string, string>();
  const localStorage = {
    get length() {
      return items.size;
    },
    key: (index: number) => [...items.keys()][index],
    getItem: (key: string) => items.get(key),
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => items.delete(key),
  };
  pretendPage(context, { localStorage });
  leftScopes.clear();
  // Set apart, because `clearPreviewForScope` empties the tabs but keeps the scope key.
  changePreview({ scopeKey: null });
  clearPreviewForScope();
  return localStorage;
}

test('a name gives its type, and only the cards take a bare name for an extension', () => {
  // `Object.values` joins each answer into one string, so the order of its fields counts as well.
  // "Makefile" has no dot and is taken whole as the extension, while "a." has an empty one and
  // gives "text".
  assert.deepEqual(
    ['Report.PDF', 'old.ppt', 'Makefile', 'a.', 'pdf'].map((name) => Object.values(getFileTypeInfo(name)).join()),
    ['pdf,false,pdf', 'unsupported,false,ppt', 'code,true,makefile', 'code,true,text', 'pdf,false,pdf'],
  );
  // Here the bare name is no extension, so it is treated as text.
  assert.equal(getPreviewContentType('pdf'), 'code');
});

test('the same file or diff shares a tab, and unsaved text is never replaced', (context) => {
  begin(context);
  // Both diffs of `a` share a tab although all three texts are equal; only the file name sets `b`
  // apart.
  for (const file_name of ['a', 'a', 'b']) openPreview('+x', 'diff', { file_name });
  // `b` is in front and unchanged, so `f` takes its place.
  openPreview('one', 'code', file('f'), { replace: true });
  updateContent('mine');
  // `f` is found by its file, but has unsaved text by now. Neither the new content nor its stamp
  // and `editable` may reach it.
  openPreview('two', 'code', { ...file('f', 2), editable: false });
  // The tab in front is unsaved, so `g` is added instead of replacing it.
  openPreview('other', 'code', file('g'), { replace: true });
  assert.deepEqual(contents(), ['+x', 'mine', 'other']);
  // Stamp 1 has to stay with "mine": with stamp 2, a save would claim to know a text that the tab
  // has never shown.
  assert.deepEqual([tabs()[1]?.metadata?.lastModified, tabs()[1]?.metadata?.editable], [1, undefined]);

  const [first = '', , last] = tabs().map(({ id }) => id);
  switchTab(first);
  // Closing the active tab brings the last one to the front, not its neighbour.
  closeTab(first);
  assert.equal(previewStore.get().activeTabId, last);
});

test('a tool’s title gives the name of its file, but a file keeps its whole name', (context) => {
  begin(context);
  // No file stands behind this one, so the leading word of the title is dropped. The next tab
  // names its file, and the same word stays.
  openPreview('', 'code', { title: 'Reading notes.txt' });
  openPreview('', 'code', { ...file('Reading list.txt'), file_name: 'Reading list.txt' });
  assert.deepEqual(
    tabs().map(({ title }) => title),
    ['notes.txt', 'Reading list.txt'],
  );
});

test('a file never takes the place of a web page or a PDF, whose form nobody else knows', (context) => {
  begin(context);
  openBrowserTab('http://a.example');
  // Both files ask to replace. The PDF finds the web page in front, the code finds the PDF, and
  // both are added.
  openPreview('form', 'pdf', file('form.pdf'), { replace: true });
  openPreview('one', 'code', file('f'), { replace: true });
  assert.deepEqual(contents(), ['http://a.example', 'form', 'one']);
});

test('a page goes on in a scope that was left, up to ten of them, and comes back where it has gone', (context) => {
  begin(context);
  const running = () => listRunningPages().map(({ content }) => content);
  // Scopes 0 to 11 are entered, so 11 is current and 0 to 10 have been left.
  for (let scope = 0; scope < 12; scope++) {
    closePreviewIfScopeChanged(`${scope}`);
    openBrowserTab(`page${scope}`);
  }
  // The current page and the ten left last make page1 to page11; page0 is the one too many.
  // Sorted, because the list starts with the current page and goes back from there.
  assert.deepEqual(running().toSorted(), Array.from({ length: 11 }, (_, page) => `page${page + 1}`).toSorted());
  const page = listRunningPages().find(({ content }) => content === 'page5');
  // The tab changes while its scope is away; returning must show this address under the same id.
  updateTab(page?.id ?? '', { content: 'next page' });
  closePreviewIfScopeChanged('5');
  assert.deepEqual([contents(), tabs()[0]?.id], [['next page'], page?.id]);
});

test('what was asked for in another conversation joins the tabs of that one', (context) => {
  begin(context);
  const [here, there] = ['/here', '/there'].map((workspace) => getPreviewScopeKey(null, workspace));
  closePreviewIfScopeChanged(here ?? null);
  const request = { content_type: 'code', metadata: file('f') };
  openRequested({ ...request, content: 'theirs', project_id: null, workspace: '/there' });
  // The same file again, so it replaces "theirs" in its tab. A text of this length is not stored,
  // and the left scope has to keep it in memory.
  openRequested({ ...request, content: 'x'.repeat(80_001), project_id: null, workspace: '/there' });
  // The tabs on screen are untouched until the scope changes.
  assert.deepEqual(contents(), []);
  closePreviewIfScopeChanged(there ?? null);
  assert.deepEqual([contents().map(({ length }) => length), previewStore.get().isOpen], [[80_001], true]);
});

test('the eleventh page takes the place of the first', (context) => {
  begin(context);
  // Eleven pages, 0 to 10. The last finds ten open and goes into the place of page0, which is why
  // it stands first.
  for (let page = 0; page <= 10; page++) openBrowserTab(`page${page}`);
  assert.deepEqual([contents().length, contents()[0]], [10, 'page10']);
  assert.ok(previewStore.get().browserTabLimitHitAt);
});

test('unsaved text of another browser tab in the same project stays stored', (context) => {
  const storage = begin(context);
  closePreviewIfScopeChanged('shared');
  openPreview('mine', 'code', file('mine'));
  persistCurrentScope();
  const key = storage.key(0) ?? '';
  const stored = JSON.parse(storage.getItem(key) ?? '');
  const [tab] = stored.tabs;
  // Plays a second window that has overwritten the stored tabs with one unsaved and one saved of
  // its own.
  const theirs = { ...tab, id: 'theirs', content: 'theirs', metadata: file('theirs'), isDirty: true };
  storage.setItem(key, JSON.stringify({ ...stored, tabs: [theirs, { ...theirs, id: 'saved', isDirty: false }] }));

  openPreview('another', 'code', file('another'));
  persistCurrentScope();
  const read = () => loadPreviewState('shared').tabs.map(({ content }) => content);
  // Storing puts the tabs of this page first and keeps the unsaved one it finds. The saved one is
  // dropped, as its file still has the text.
  assert.deepEqual(read(), ['mine', 'another', 'theirs']);
  // A page that has shown it can also close it.
  for (const scope of [null, 'shared']) closePreviewIfScopeChanged(scope);
  persistCurrentScope();
  closeTab('theirs');
  persistCurrentScope();
  assert.deepEqual(read(), ['mine', 'another']);
});

test('the thirteenth scope pushes out the one whose tabs changed longest ago', (context) => {
  begin(context);
  // A clock moved by hand gives each step its own time, so the order of age does not depend on the
  // speed of the test.
  context.mock.timers.enable({ apis: ['Date'] });
  // Twelve scopes, then a second visit to `a`, then the thirteenth. The visit changes no tab, so
  // `a` stays the oldest and has to go.
  for (const scope of [...'abcdefghijkl', 'a', 'm']) {
    context.mock.timers.tick(1);
    closePreviewIfScopeChanged(scope);
    // On the second visit `a` still has its tab, so nothing is opened there.
    if (tabs().length === 0) openPreview(scope, 'code', { ...file(scope), title: scope });
    persistCurrentScope();
  }
  closePreviewIfScopeChanged('b');
  assert.deepEqual(contents(), ['b']);
  closePreviewIfScopeChanged('a');
  assert.deepEqual(contents(), []);
});

test('pictures are restored by reference, and fragments and long texts not at all', (context) => {
  begin(context);
  closePreviewIfScopeChanged('a');
  // Has a file to be read from again, so it comes back with empty content. The picture after it
  // has none and is lost.
  openPreview('data:image/png;base64,', 'image', file('picture'));
  openPreview('data:image/png;base64,', 'image');
  openPreview('fragment', 'code', { ...file('part'), truncated: true });
  // Long but saved; unlike unsaved text of this length, it is left out.
  openPreview('x'.repeat(80_001), 'code', file('long'));
  closePreviewIfScopeChanged(null);
  closePreviewIfScopeChanged('a');
  assert.deepEqual(contents(), ['']);
  // The long text was in front and is gone, so the tab that remains becomes the active one.
  assert.equal(previewStore.get().activeTabId, tabs()[0]?.id);
});

test('long unsaved text is stored for the next start, and gives way where only the short ones fit', (context) => {
  const storage = begin(context);
  const long = 'x'.repeat(80_001);
  closePreviewIfScopeChanged('a');
  openPreview('short', 'code', file('f'));
  openPreview('one', 'code', file('g'));
  // Makes the second tab unsaved, which is what gets a text over the length limit stored.
  updateContent(long);
  const storeAndLoad = () => {
    persistCurrentScope();
    return loadPreviewState('a').tabs.map(({ content }) => content);
  };
  assert.deepEqual(storeAndLoad(), ['short', long]);

  const { setItem } = storage;
  // Refuses each value longer than the long text itself. The stored JSON adds names and ids around
  // it, so a set that contains it can't fit, while the short one does.
  context.mock.method(storage, 'setItem', (key: string, value: string) =>
    value.length > long.length ? assert.fail('Quota exceeded') : setItem(key, value),
  );
  assert.deepEqual(storeAndLoad(), ['short']);
});

test('a full storage is told, and loses no unsaved text', (context) => {
  // Each write throws, as a full storage does. What returns to `a` can then only come from the
  // scopes kept in memory.
  context.mock.method(begin(context), 'setItem', () => assert.fail('Quota exceeded'));
  closePreviewIfScopeChanged('a');
  openPreview('one', 'code', file('f'));
  updateContent('mine');
  closePreviewIfScopeChanged('b');
  closePreviewIfScopeChanged('a');
  assert.deepEqual(contents(), ['mine']);
  assert.ok(previewStore.get().persistQuotaExceededAt);
});

// `onDisk` is what a read after the save finds, and `stamp` is what the tab should have then. The
// new stamp 2 is taken only if the disk still holds the text that was saved.
for (const { name, onDisk, stamp } of [
  { name: 'what is typed during a save stays unsaved', onDisk: 'saved', stamp: 2 },
  { name: 'a write that follows ours at once does not lend the tab its stamp', onDisk: 'theirs', stamp: 1 },
]) {
  test(name, async (context) => {
    begin(context);
    const requests = answerRequests(context, ({ method, path }) =>
      Response.json({ data: method === 'PUT' || (path.endsWith('metadata') ? { last_modified: 2 } : onDisk) }),
    );
    openPreview('one', 'code', file('f'));
    updateContent('saved');
    const saving = saveContent();
    // Typed while the request is on its way, so the tab must end unsaved although the save
    // succeeds.
    updateContent('saved, and more');
    assert.equal(await saving, true);
    // The save names the stamp that its text is based on, so the backend can refuse it if the file
    // has moved on.
    assert.equal(requests[0]?.headers['if-match'], '1');
    const [tab] = tabs();
    assert.deepEqual([tab?.isDirty, tab?.originalContent, tab?.metadata?.lastModified], [true, 'saved', stamp]);
  });
}

test('a save that is still ending leaves the next file in its place alone', async (context) => {
  begin(context);
  answerRequests(context, ({ method, path }) => {
    // The request for the new stamp comes at the end of the save. Another file takes the tab's
    // place just then and must keep stamp 1.
    if (path.endsWith('metadata')) openPreview('other', 'code', file('g', 1), { replace: true });
    return Response.json({ data: method === 'PUT' || (path.endsWith('metadata') ? { last_modified: 2 } : 'mine') });
  });
  openPreview('one', 'code', file('f'));
  updateContent('mine');
  await saveContent();
  assert.deepEqual([contents(), tabs()[0]?.metadata?.lastModified], [['other'], 1]);
});

// Functions, so that the tab is looked up when the test runs and not when the list is built.
for (const [occasion, hear] of [
  ['the next save', () => saveContent()],
  ['the news of the change', () => markIfChanged(tabs()[0]?.id ?? '')],
] as const) {
  test(`when the answer to a save was lost, ${occasion} finds the text saved`, async (context) => {
    begin(context);
    // The write is refused because of the newer stamp, yet the disk already holds "mine". That is
    // the state left by a save that arrived but whose answer did not.
    answerRequests(context, ({ method, path }) =>
      method === 'PUT'
        ? Response.json({ code: 'CONFLICT' }, { status: 409 })
        : Response.json({ data: path.endsWith('metadata') ? { last_modified: 2 } : 'mine' }),
    );
    openPreview('one', 'code', file('f'));
    updateContent('mine');
    await hear();
    const [tab] = tabs();
    assert.deepEqual([tab?.isDirty, previewStore.get().tabsWithUpdate.has(tab?.id ?? '')], [false, false]);
    // Now the text differs from the disk, so the same refusal is a real conflict and has to reach
    // the caller.
    updateContent('more of mine');
    await assert.rejects(saveContent());
    assert.ok(tabs()[0]?.isDirty);
  });
}

// The agent's text comes with stamp 2. Stamp 2 on disk is that same write; stamp 3 means another
// one came after it.
for (const { name, stampOnDisk, isMarked } of [
  { name: 'an agent’s text is shown although the tab is still asking about its file', stampOnDisk: 2, isMarked: false },
  { name: 'an agent’s text does not hide that the file has changed once more', stampOnDisk: 3, isMarked: true },
]) {
  test(name, async (context) => {
    begin(context);
    answerRequests(context, () => Response.json({ data: { last_modified: stampOnDisk } }));
    openPreview('one', 'code', { ...file('f'), file_path: '/f' });
    const id = tabs()[0]?.id ?? '';
    // Not awaited, so its question is still open when the agent's text arrives.
    void markIfChanged(id);
    await showLiveContent(id, { file_path: '/f', content: 'two', operation: 'write', last_modified: 2 });
    assert.deepEqual([contents(), previewStore.get().tabsWithUpdate.has(id)], [['two'], isMarked]);
  });
}

test('a fragment is never written over its file', async (context) => {
  begin(context);
  // The mark that `launch` puts on a fallback; for such a tab the save answers false.
  openPreview('fragment', 'code', { ...file('f'), truncated: true });
  assert.equal(await saveContent(), false);
});
