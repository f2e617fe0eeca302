/*
 * Drives the file tree and the Changes tab of one running application through its page, and checks
 * the disk as well as the screen. Every test calls `open`, which makes a new repository in the
 * shared temporary folder and visits it, so the tests can share the page and the locators. Changes
 * come from two sides: from clicks, keys and drags in the page, and from writes straight to the
 * disk that the page has to notice.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from '../support/application.ts';
import { createRepository, PLAIN_GIT_ENVIRONMENT, runGit } from '../support/git.ts';
import { openProject } from '../support/projects.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication({ env: PLAIN_GIT_ENVIRONMENT });
const { page } = app;
const folder = createTemporaryFolder();
// The application stops before the folder goes, since the projects it has open lie in there.
after(() => app.stop().then(folder.remove));

const panel = page.getByTestId('workspace-explorer');
/**
 * Locators are looked up anew at each use, so these outlive a visit or a reload. `exact` holds for
 * a string, which must be the row's whole name; a pattern may match part of it.
 */
const row = (name: string | RegExp) => panel.getByRole('treeitem', { name, exact: true });
const button = (name: string) => panel.getByRole('button', { name, exact: true });
const preview = page.getByTestId('preview-column');
let projectCount = 0;

/**
 * The counter gives `project-1`, then `project-2`, so no repository is made over an earlier one.
 * The row with the project's own name shows that the tree is there to be used.
 */
async function open(files: Record<string, string>) {
  const name = `project-${++projectCount}`;
  createRepository(join(folder.path, name), files);
  const project = await openProject(app.backend, join(folder.path, name));
  await app.visit(`/test/components?project=${project.id}&conversation=${project.conversationId}`);
  await row(name).waitFor();
  return { ...project, name };
}

async function choose(rowName: string, action: string): Promise<void> {
  await row(rowName).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

/**
 * Waits until the dialog's field has the focus, as Enter goes to whatever has it. `fill` replaces
 * the text that is there, so a rename needs no clearing first.
 */
async function enterName(name: string): Promise<void> {
  await page.locator('[role="dialog"] input:focus').fill(name);
  await page.keyboard.press('Enter');
}

test('files are made, renamed, dragged and deleted, and the tree follows the disk', async () => {
  const { path } = await open({ 'src/a.ts': 'const answer = 42;', 'README.md': '' });
  await choose('src', 'New file');
  // The folder has an `a.ts` already, so this must fail and leave the dialog open for the second
  // name.
  await enterName('a.ts');
  await page.getByText("Couldn't create file").waitFor();
  await enterName('b.ts');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await row('b.ts').and(panel.locator('[aria-selected="true"]')).waitFor();

  await choose('src', 'Rename');
  await enterName('lib');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The rows of the renamed folder come back above the file, and move it down.
  await row('lib').waitFor();
  await row('b.ts').waitFor();
  await row('README.md').dragTo(row('lib'));
  // `dragTo` returns when the mouse is released, so the disk is polled for the result.
  await waitFor('the move', () => existsSync(path('lib/README.md')));
  await choose('b.ts', 'Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await row('b.ts').waitFor({ state: 'detached' });

  writeFiles(path(), { 'lib/from-outside.md': '' });
  await row('from-outside.md').waitFor();
  await row('a.ts').click();
  await preview.getByText('answer').waitFor();
});

test('unsaved text goes on into a file that is renamed or moved', async () => {
  const { path } = await open({ 'src/a.txt': '', 'docs/b.txt': '' });
  await row('src').click();
  await row('a.txt').click();
  // Until then the editor is that of the file before.
  await preview.getByRole('tab', { name: 'a.txt', selected: true }).waitFor();
  await preview.locator('.cm-content').click();
  await page.keyboard.type('mine');
  // Nothing has been saved yet. The path changes from `src/a.txt` to `lib/a.txt` and then to
  // `docs/lib/a.txt`, and the save key comes after both.
  await choose('src', 'Rename');
  await enterName('lib');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await row('lib').dragTo(row('docs'));
  await page.keyboard.press('Control+s');
  const moved = path('docs/lib/a.txt');
  await waitFor('the save', () => existsSync(moved) && readFileSync(moved, 'utf8') === 'mine');
  // A save to the former path would have brought `src` back.
  assert.equal(existsSync(path('src')), false);
});

test('a search hit is revealed far down the tree or added to the chat, and the tree outlives a reload', async () => {
  const filler = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`deep/er/a${index}`, '']));
  await open({ ...filler, 'deep/er/needle.txt': '' });
  await panel.getByPlaceholder('Search files by name').fill('needle');
  // A hit's name goes on with its folder, while a row of the tree has the bare file name. The
  // pattern thus finds the hit, and the exact `needle.txt` finds the row in the tree.
  await row(/^needle.txt.+deep/).hover();
  await button('Add to chat').click();
  await page.getByRole('button', { name: 'Remove needle.txt' }).waitFor();
  await row(/^needle.txt.+deep/).click();
  await row('needle.txt').waitFor();
  await page.reload();
  await row('needle.txt').waitFor();

  await panel.getByRole('tree').press('Home');
  await choose('deep', 'Add to chat');
  await page.getByTestId('kestrix-folder-tag-0').getByRole('button').click();
  await page.getByTestId('kestrix-folder-tag-0').waitFor({ state: 'detached' });
});

test('changes are shown, staged and discarded', async () => {
  const { path } = await open({ 'a.txt': 'one\n', 'gone.txt': '' });
  await panel.getByRole('tab', { name: 'Changes' }).click();
  await panel.getByText('No changes').waitFor();
  writeFiles(path(), { 'a.txt': 'second version\n' });
  await row(/a\.txt/).click();
  await preview.getByText('second version').first().waitFor();
  await row(/a\.txt/).hover();
  await button('Stage changes').click();
  await panel.getByText('Staged 1 file').waitFor();

  writeFiles(path(), { 'a.txt': 'third\n' });
  rmSync(path('gone.txt'));
  // Three rows: `a.txt` staged with its second version, `a.txt` again with the third that is on
  // the disk, and the deleted `gone.txt`.
  await waitFor('both sides', async () => (await row(/\.txt/).count()) === 3);
  await button('Discard changes').first().click();
  await page.getByText('Edits to 2 files will be lost').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await row(/gone\.txt/).waitFor({ state: 'detached' });
  // Discarding goes back to what is staged, not to the committed `one`.
  assert.equal(readFileSync(path('a.txt'), 'utf8'), 'second version\n');

  writeFiles(path(), { 'data.bin': '\0' });
  await row(/data\.bin/).click();
  await preview.getByText('Binary file — no text diff').waitFor();
});

test('an attached folder brings its repository, and both tabs go on after the backend has crashed', async () => {
  const project = await open({ 'a.txt': '' });
  const other = join(folder.path, 'other');
  createRepository(other, { 'b.txt': '' });
  await panel.getByRole('tab', { name: 'Changes' }).click();
  await panel.getByText('No changes').waitFor();
  await project.attach(other);
  await row(/^other main/).click();

  // SIGKILL cannot be handled, so the backend ends without tidying up. The changes that follow may
  // fall in a time when none is running, and the tabs have to show them all the same.
  process.kill(Number(app.getPids().backend), 'SIGKILL');
  runGit(other, 'mv', 'b.txt', 'c.txt');
  writeFiles(project.path(), { 'meanwhile.txt': '' });
  await row(/c\.txt/).waitFor();
  await panel.getByRole('tab', { name: 'Files' }).click();
  await row('meanwhile.txt').waitFor();
  await button('Refresh files').click();
  await choose('other', 'Remove from project');
  await row('other').waitFor({ state: 'detached' });
});

test("the system's files are imported by a drop, and nothing is overwritten", async () => {
  const { path } = await open({ 'docs/taken.txt': 'mine' });
  writeFiles(folder.path, { 'desktop/taken.txt': 'theirs', 'desktop/fresh.txt': '' });
  const files = ['taken.txt', 'fresh.txt'].map((name) => join(folder.path, 'desktop', name));
  const { x = 0, y = 0 } = (await row('docs').boundingBox()) ?? {};
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  // A drop counts only after the drag has entered and moved over its target, hence the order. The
  // point is reckoned from the corner of the row, so that it lands on `docs`.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 60, y: y + 12, data });
  }
  await page.getByText('1 copied, 1 failed').waitFor();
  assert.deepEqual([existsSync(path('docs/fresh.txt')), readFileSync(path('docs/taken.txt'), 'utf8')], [true, 'mine']);
});
