import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Locator } from 'playwright-core';
import type { Artifact } from '../../src/common/records/artifact.ts';
import { packLetter, packWorkbook } from '../support/office-files.ts';
import { drivePreview, readSampleDocument } from '../support/preview-page.ts';
import { textRow } from '../support/seed.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { startServer } from '../support/site.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const REPORT = `# Report

| Region | Sales |
|---|---|
| North | 12 |

\`\`\`mermaid
graph LR
  Draft --> Review --> Done
\`\`\`

![chart](img/chart.png)

Some \\(a+b\\) and a note[^1]. <img src="x" onerror="document.title = 'ran'">

[^1]: The note.
`;

const delivered = createTemporaryFolder();
const file_path = join(delivered.path, 'sales.tsv');
writeFileSync(file_path, 'Region\tSales\nNorth\t12\n');
const SALES: Artifact<'deliverable'> = {
  id: 'sales',
  conversation_id: 'delivered',
  kind: 'deliverable',
  status: 'active',
  created_at: Date.now(),
  updated_at: Date.now(),
  payload: {
    title: 'Sales',
    kind: 'file',
    state: 'ready',
    slot_id: 'slot',
    position: 0,
    revision: 1,
    versions: [
      {
        version_id: 'first',
        created_at: Date.now(),
        state: 'ready',
        mime_type: 'text/plain',
        file_name: 'sales.tsv',
        file_path,
      },
    ],
  },
};

const app = await startSeededApplication([
  { id: 'delivered', rows: [textRow('Count the sales', { position: 'right' })], artifacts: [SALES] },
]);
after(() => app.stop().finally(delivered.remove));
const { page } = app;
await page.setViewportSize({ width: 1400, height: 850 });
const { view, panel, editor, button, changedMark, link, tab, openChat, openLink } = await drivePreview(app);
const { messages } = view;

const unsavedMark = panel.getByTitle('Unsaved Changes', { exact: true });
const waitForEditor = (text: string) => editor.getByText(text).first().waitFor();

async function typeAtEnd(text: string): Promise<void> {
  await editor.click();
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText(text);
}

async function letAgentWrite(name: string, text: string): Promise<void> {
  await view.send(`write ${name} ${text}`);
  await messages.getByRole('button', { name: 'Allow once', exact: true }).click();
  await view.waitUntilIdle();
}

test('a report is drawn, follows the agent, and neither its text nor the user’s is lost in a conflict', async () => {
  using folder = createTemporaryFolder();
  const chat = await openChat({ 'report.md': REPORT, 'img/chart.png': readSampleDocument('chart.png') }, folder.path);
  await chat.talk('diff report.md');
  await messages.getByRole('button', { name: 'Preview', exact: true }).click();
  await panel.getByRole('cell', { name: 'North' }).waitFor();
  await panel.locator('[data-diagram] svg').getByText('Review').waitFor();
  await panel.locator('img[alt="chart"][src^="data:image/png"]').waitFor();
  await panel.locator('.katex').waitFor();
  assert.notEqual(await page.title(), 'ran');

  await button('Source').first().click();
  await letAgentWrite('report.md', 'The second version');
  await waitForEditor('The second version');
  await typeAtEnd(', with mine');
  await page.keyboard.press('Control+s');
  await unsavedMark.waitFor({ state: 'detached' });
  assert.equal(chat.readFile('report.md'), 'The second version, with mine');

  await typeAtEnd(' and more');
  assert.equal(await changedMark.count(), 0);
  await letAgentWrite('report.md', 'The third version');
  await changedMark.waitFor();
  // Opening it again must not pass for having seen the new version.
  await messages.getByRole('button', { name: 'Preview', exact: true }).first().click();
  await button('Save').click();
  await page.getByText('Could not save: this file changed on disk').waitFor();
  assert.equal(chat.readFile('report.md'), 'The third version');
  await waitForEditor('with mine and more');

  await changedMark.click();
  await page.getByRole('button', { name: 'Discard changes and reload' }).click();
  await waitForEditor('The third version');
  assert.equal(await changedMark.count(), 0);
});

test('unsaved text outlives another conversation and a reload, also when storage does not take it', async () => {
  const chat = await openChat({ 'long.txt': 'line\r\n'.repeat(20_000) });
  await openLink('long.txt');
  await page.evaluate(() => localStorage.setItem('filler', 'x'.repeat(5_100_000)));
  await typeAtEnd('mine');
  await openChat({});
  await panel.waitFor({ state: 'detached' });
  await page.reload();
  await page.evaluate(() => localStorage.removeItem('filler'));
  await view.visit(chat.id);
  await unsavedMark.waitFor();
  await button('Save').click();
  await unsavedMark.waitFor({ state: 'detached' });
  assert.equal(chat.readFile('long.txt'), `${'line\r\n'.repeat(20_000)}mine`);
});

test('what was typed can be undone after a look at another file', async () => {
  const { readFile } = await openChat({ 'a.txt': 'one\r\ntwo\r\n', 'b.txt': 'other' });
  await openLink('a.txt');
  await editor.click();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await openLink('b.txt');
  await openLink('a.txt');
  await editor.click();
  await page.keyboard.press('Control+z');
  await waitForEditor('two');
  await typeAtEnd('three');
  await page.keyboard.press('Control+s');
  await waitFor('the save', () => readFile('a.txt') === 'one\r\ntwo\r\nthree');
  await page.keyboard.type(', and');
  await button('Save').click();
  await page.keyboard.type(' more');
  await waitForEditor('three, and more');
});

test('what is typed after a choice for the message goes there, and not into the file beside it', async () => {
  await openChat({ 'todo.txt': 'pears' });
  await openLink('todo.txt');
  await typeAtEnd(' and plums');
  await view.composer.getByRole('button', { name: 'Skills' }).click();
  await page.getByPlaceholder('Search skills').press('Escape');
  await page.keyboard.type('sort them');
  assert.equal(await view.input.inputValue(), 'sort them');
  assert.equal(await editor.textContent(), 'pears and plums');
});

test('what is typed after a look at the source of a file that is only shown goes into the message', async () => {
  await openChat({ 'notes.md': 'pears' });
  await openLink('notes.md');
  await button('Source').click();
  await editor.click();
  await page.keyboard.type('sort ');
  await editor.click();
  await messages.getByRole('button', { name: 'Copy', exact: true }).last().click();
  await page.keyboard.type('them');
  assert.equal(await view.input.inputValue(), 'sort them');
});

test('undo in the composer stops there, and does not go on in the file beside it', async () => {
  await openChat({ 'todo.txt': 'pears' });
  await openLink('todo.txt');
  await typeAtEnd(' and plums');
  await view.input.click();
  await page.keyboard.type('ab');
  for (let press = 0; press < 6; press += 1) await page.keyboard.press('Control+z');
  assert.equal(await view.input.inputValue(), '');
  assert.equal(await editor.textContent(), 'pears and plums');
});

test('who folds the panel is asked about the unsaved file with that file in front', async () => {
  const { readFile } = await openChat({ 'a.txt': 'one', 'b.txt': 'other' });
  await openLink('a.txt');
  await typeAtEnd(' mine');
  await openLink('b.txt');
  await waitForEditor('other');
  await button('Collapse panel').click();
  await tab('a.txt').and(page.locator('[aria-selected="true"]')).waitFor();
  await page.getByRole('button', { name: 'Save and Close' }).click();
  await panel.waitFor({ state: 'detached' });
  assert.equal(readFile('a.txt'), 'one mine');
});

test('a table is downloaded as it stands in the editor, also unsaved, and the person is told where it lies', async () => {
  await openChat({ 'sales.csv': '' });
  await openLink('sales.csv');
  async function download(): Promise<string> {
    const [file] = await Promise.all([page.waitForEvent('download'), button('Download').click()]);
    return file.path();
  }
  assert.equal(readFileSync(await download(), 'utf8'), '');
  await typeAtEnd('Region,Sales\nNorth,12');
  const path = await download();
  assert.equal(readFileSync(path, 'utf8'), 'Region,Sales\nNorth,12');
  // The window has no place for the browser's own notice.
  await page.getByText(`Saved to ${path}`).waitFor();
});

test('a deleted file closes its tab, but unsaved text stays and can be saved again', async () => {
  const chat = await openChat({ 'kept.txt': '\uFEFFone', 'gone.txt': 'two' });
  await openLink('kept.txt');
  await typeAtEnd(' mine');
  assert.equal(await editor.textContent(), 'one mine');
  await openLink('gone.txt');
  for (const name of ['kept.txt', 'gone.txt']) rmSync(chat.path(name));
  await chat.talk('diff kept.txt ; diff gone.txt');
  await tab('gone.txt').waitFor({ state: 'detached' });
  await changedMark.waitFor();
  await button('Close kept.txt').click();
  await page.getByRole('button', { name: 'Save and Close' }).click();
  await panel.waitFor({ state: 'detached' });
  await page.keyboard.type('What is next?');
  assert.equal(await view.input.inputValue(), 'What is next?');
  assert.equal(chat.readFile('kept.txt'), '\uFEFFone mine');
});

test('editor and document scroll together, and a link goes to its line', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index + 1}.`);
  const chat = await openChat({ 'long.md': lines.join('\n\n'), 'long.txt': lines.join('\n') });
  await chat.talk(`say [there](${chat.path('long.txt')}:200:3) or [here](long.txt:100)`);
  await link('there L200:3').click();
  await panel.locator('.cm-activeLine').getByText('Line 200.').waitFor();
  await messages.getByRole('link', { name: 'here' }).click();
  await panel.locator('.cm-activeLine').getByText('Line 100.').waitFor();

  await openLink('long.md');
  await button('Open split screen').click();
  await waitForEditor('Line 1.');
  await panel.locator('.kestui-markdown').getByText('Line 300.').scrollIntoViewIfNeeded();
  await waitForEditor('Line 295.');
});

test('each kind of file gets its view, and what can’t be shown says so', async () => {
  const chat = await openChat({
    'a.py': 'def greet(name):\n    return f"Hi {name}"  # kind\n',
    'chart.png': readSampleDocument('chart.png'),
    'short.pdf': readSampleDocument('short.pdf'),
    'broken.pdf': 'no',
    'large.txt': 'x'.repeat(1024 * 1024 + 1),
    'binary.txt': Uint8Array.of(0x63, 0),
    'missing.txt': '',
  });
  rmSync(chat.path('missing.txt'));
  for (const [name, shown] of [
    ['a.py', editor.locator('span', { hasText: 'return' })],
    ['chart.png', panel.getByRole('img', { name: 'chart.png' })],
    ['short.pdf', panel.getByText('Read-only preview')],
    ['broken.pdf', panel.getByText('Unable to display PDF file')],
    ['large.txt', panel.getByText('File size > 1 MB exceeds the 1 MB limit')],
    ['binary.txt', panel.getByText('Preview not supported for this format')],
    ['missing.txt', panel.getByText('File not found')],
  ] as const) {
    await openLink(name);
    await shown.waitFor();
  }
  writeFileSync(chat.path('missing.txt'), 'Here now');
  await link('missing.txt').click();
  await waitForEditor('Here now');
});

test('a change and a table of a reply open in tabs, whose menu closes them', async () => {
  const chat = await openChat({});
  await chat.talk('markdown ; diff notes.txt');
  await messages.getByTestId('diff-counts').click();
  await panel.locator('[data-kind="added"] mark').first().waitFor();
  await button('side-by-side').click();
  await panel.getByText('three').dblclick();
  await page.getByRole('menuitem', { name: 'Add to chat' }).click();
  await page.keyboard.type('?');
  assert.equal(await view.input.inputValue(), 'three?');

  await button('Maximize').click();
  await panel.getByText('three').dblclick();
  await page.getByRole('menuitem', { name: 'Add to chat' }).click();
  await page.keyboard.type('!');
  assert.equal(await view.input.inputValue(), 'three?\nthree!');

  await messages.locator('.markdown-table').getByRole('button', { name: 'View in preview panel' }).click();
  await panel.getByRole('region', { name: 'table.csv' }).getByRole('columnheader').first().waitFor();
  await tab('table.csv').click({ button: 'right' });
  assert.equal(await page.getByRole('menuitem', { name: 'Close Right' }).isDisabled(), true);
  await page.getByRole('menuitem', { name: 'Close Others' }).click();
  await tab('notes.txt').waitFor({ state: 'detached' });
  await panel.getByText('Parse').dblclick();
  await tab('table.csv').click({ button: 'middle' });
  await panel.waitFor({ state: 'detached' });
  assert.equal(await view.input.inputValue(), 'three?\nthree!');
});

test('diagrams in a reply are drawn and run nothing, and a broken one stays code', async () => {
  const chat = await openChat({});
  const foreign = `['use', { 'xlink:href': '/foreign.svg#x', fill: 'url(/foreign.svg#y)' }]`;
  const hostile = `['tspan', { onclick: 'alert(1)' }, ['script', 'alert(1)'], ${foreign}, 'Title']`;
  const sources = {
    mermaid: 'graph TD\nStart-->End\nclick Start "#/guid"\nEnd@{ img: "/foreign.png", w: 9, h: 9 }',
    wavedrom: `{ signal: [{ name: 'clk', wave: 'p....' }, { name: 'bus', wave: 'x3.4x', data: 'a b' }], head: { text: ${hostile} } }`,
    wavejson: '[1]',
  };
  const endless = '{ reg: [{ bits: 100000000 }] }';
  writeFileSync(
    chat.path('reply.md'),
    Object.entries(sources)
      .map(([kind, code]) => `\`\`\`${kind}\n${code}\n\`\`\`\n`)
      .join('\n')
      .concat(`\n\`\`\`wavedrom\n${endless}\n\`\`\``),
  );
  await chat.talk('read reply.md');
  const diagrams = messages.locator('[data-diagram]');
  await diagrams.nth(1).locator('svg text').getByText('clk').waitFor();
  assert.equal(await diagrams.locator('script, [onclick]').count(), 0);
  // Firefox runs what stands in the file that a drawing takes a part from.
  const addresses = await diagrams.locator('svg').evaluateAll((drawings) => drawings.map((svg) => svg.outerHTML));
  assert.doesNotMatch(addresses.join(), /foreign/);
  assert.match(addresses.join(), /href="#/);
  await diagrams.nth(2).locator('pre').getByText('1').waitFor();
  await diagrams.nth(3).locator('pre').getByText('100000000').waitFor();

  const picture = diagrams.first().locator('.markdown-diagram-area > span');
  await diagrams.first().getByRole('button', { name: 'Zoom out' }).click();
  assert.equal(await picture.evaluate((element) => element.style.scale), '0.75');

  // A node that is a link leads nowhere.
  await messages.getByRole('button', { name: 'Mermaid Diagram' }).getByText('Start').click();
  const viewer = page.getByRole('dialog', { name: 'Mermaid Diagram' });
  await viewer.getByText('Start').click();
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
  await diagrams.nth(1).getByRole('button', { name: 'View in preview panel' }).click();
  await panel.locator('svg text').getByText('clk').waitFor();
});

test('a table that names the line of a file is taken over as it was written', async () => {
  const chat = await openChat({ 'cart.ts': 'one' });
  const link = `(${chat.path('cart.ts')}:1)`;
  writeFileSync(chat.path('review.md'), `| Place |\n|---|\n| [cart.ts:1]${link} |\n| [the cart]${link} |`);
  await chat.talk('read review.md');
  await messages.getByRole('button', { name: 'View in preview panel' }).click();
  await panel.getByRole('cell', { name: 'cart.ts:1', exact: true }).waitFor();
  await panel.getByRole('cell', { name: 'the cart:1', exact: true }).waitFor();
});

test('no label of a diagram is wider than its box', async () => {
  const chat = await openChat({});
  const sources = [
    'graph TD\nA[User opens the application] --> B{Is the session still valid?}',
    'classDiagram\nclass OrderRepository {\n+findByCustomerId(id: string) Order[]\n}',
    'sequenceDiagram\nA->>B: Hi\nNote over A,B: A note about both of them that is longer than they are apart',
  ];
  writeFileSync(chat.path('reply.md'), sources.map((source) => `\`\`\`mermaid\n${source}\n\`\`\`\n`).join('\n'));
  await chat.talk('read reply.md');
  const diagrams = messages.locator('[data-diagram]');
  await diagrams.nth(0).locator('svg text').first().waitFor();
  await diagrams.nth(1).locator('svg text').first().waitFor();
  await diagrams.nth(2).locator('svg text').first().waitFor();
  const sizes = await diagrams.locator('svg .node, svg .note-over').evaluateAll((nodes) =>
    nodes.map((node) => {
      const measure = (selector: string) =>
        Math.max(...Array.from(node.querySelectorAll(selector), (part) => part.getBoundingClientRect().width));
      return { label: measure('text'), box: measure('rect, path, polygon') };
    }),
  );
  assert.equal(sizes.length, 4);
  for (const { label, box } of sizes) assert.ok(label > 0 && label < box, `${label} px in ${box} px`);
});

test('formulas without end are shown as their source, and hold up nothing', async () => {
  const chat = await openChat({});
  const endless = `\\def\\a{${'\\frac ab'.repeat(30)}}\\def\\b{${'\\a'.repeat(31)}}${'\\b'.repeat(30)}`;
  const formulas = Array.from({ length: 60 }, (_, index) => `$$${endless}_{${index}}$$\n\n`);
  writeFileSync(chat.path('reply.md'), `${formulas.join('')}And $x^2$.\n`);
  await chat.talk('read reply.md');
  await messages.locator('.katex').waitFor();
  await messages.locator('code').getByText('_{59}').waitFor();
});

test('a picture of another site can be copied and dragged out, and its buttons cover no link below it', async () => {
  using site = await startServer((_, response) => {
    response.setHeader('content-type', 'image/png').end(readSampleDocument('chart.png'));
  });
  const chat = await openChat({ 'a.txt': '' });
  await chat.talk(`say ![far](http://127.0.0.1:${site.port}/a.png)\n[below](${chat.path('a.txt')})`);
  await link('below').click();
  await tab('a.txt').waitFor();
  await messages.getByRole('button', { name: 'far' }).hover();
  await messages.getByRole('button', { name: 'Copy image' }).click();
  await page.getByText('Copied', { exact: true }).waitFor();

  const firstEvent = page.evaluate(
    () =>
      new Promise((resolve) => {
        for (const type of ['dragstart', 'mouseup']) addEventListener(type, () => resolve(type), { once: true });
      }),
  );
  await messages.getByRole('button', { name: 'far' }).hover();
  await page.mouse.down();
  await page.mouse.move(700, 300, { steps: 5 });
  await page.mouse.up();
  assert.equal(await firstEvent, 'dragstart');
  await view.composer.locator('textarea:focus').waitFor();
});

test('office documents are drawn apart from the window, follow their file, and their port goes with the tab', async () => {
  const names = ['report.docx', 'deck.pptx', 'sales.xlsx'];
  const chat = await openChat({
    ...Object.fromEntries(names.map((name) => [name, readSampleDocument(name)])),
    'broken.docx': 'no',
  });
  const frame = panel.frameLocator('iframe:visible');
  await openLink('broken.docx');
  await panel.getByText('empty, damaged or protected').waitFor();
  for (const name of names) {
    await openLink(name);
    await frame.locator('td[colspan="2"]').getByText('季度报告').waitFor();
    await frame.locator('img, image').first().waitFor();
  }
  await frame.getByText('1,234.50').waitFor();
  await frame.getByText('<img src=x').waitFor();
  rmSync(chat.path('sales.xlsx'));
  await panel.getByText('File does not exist or has been deleted.').waitFor();
  writeFileSync(chat.path('sales.xlsx'), readSampleDocument('sales-changed.xlsx'));
  const inNarrowColumn = frame.getByText('9,876.00');
  assert.ok(await inNarrowColumn.evaluate((cell) => cell.scrollWidth <= cell.clientWidth), 'the number is cut');
  await frame.getByRole('button', { name: '备注' }).click();
  await frame.getByText('Second sheet').waitFor();

  const address = (await panel.locator('iframe:visible').getAttribute('src')) ?? '';
  assert.equal((await fetch(address)).status, 200);
  await button('Close sales.xlsx').click();
  await waitFor('the port to close', () =>
    fetch(address).then(
      () => false,
      () => true,
    ),
  );
});

test('a letter shows its header, text boxes and the names that were filled in, whatever its styles lack', async () => {
  const box = (shape: string, text: string) =>
    `<w:r><w:pict><v:${shape} fillcolor="#1f3864 [1604]" style="width:200pt;height:50pt"><v:textbox><w:txbxContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:txbxContent></v:textbox></v:${shape}></w:pict></w:r>`;
  const letter = await packLetter(
    `<w:p><w:fldSimple w:instr="MERGEFIELD"><w:r><w:t>Anna</w:t></w:r></w:fldSimple></w:p><w:p>${box('rect', 'Engineer')}${box('roundrect', 'Berlin')}</w:p>`,
    '<w:p><w:r><w:t>Muster GmbH</w:t></w:r></w:p>',
    '<w:style><w:rPr><w:sz w:val="2"/></w:rPr></w:style>',
  );
  await openChat({ 'letter.docx': letter });
  await openLink('letter.docx');
  for (const text of ['Muster GmbH', 'Anna', 'Engineer', 'Berlin']) {
    const shown = panel.frameLocator('iframe:visible').getByText(text, { exact: true });
    await shown.waitFor();
    const { height } = (await shown.boundingBox()) ?? { height: 0 };
    assert.ok(height > 8, `${text} is ${height} px high`);
    const fromTop = await shown.evaluate((element) => {
      const page = element.closest('section');
      return page ? element.getBoundingClientRect().top - page.getBoundingClientRect().top : Number.NaN;
    });
    assert.ok(fromTop >= 0, `${text} begins ${fromTop} px below the top of its page`);
  }
});

test('a contract is shown whole, also where it was changed with tracking on or stands in controls and links', async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
  const cell = (text: string) => `<w:tc><w:p>${run(text)}</w:p></w:tc>`;
  const contract = await packLetter(
    `<w:p><w:moveFrom>${run('Moved away')}</w:moveFrom></w:p><w:p><w:moveTo w:id="1">${run('Moved clause')}</w:moveTo></w:p>
     <w:p><w:customXml w:element="client">${run('Client')}</w:customXml></w:p>
     <w:p><w:hyperlink w:anchor="a"><w:ins w:id="2">${run('Added link')}</w:ins></w:hyperlink></w:p>
     <w:p><w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r></w:p>
     <w:tbl>${control(`<w:tr>${cell('Row')}</w:tr>`)}<w:tr>${control(cell('Cell'))}</w:tr></w:tbl>`,
  );
  await openChat({ 'contract.docx': contract });
  await openLink('contract.docx');
  const page = panel.frameLocator('iframe:visible').locator('section');
  for (const text of ['Moved clause', 'Client', 'Added link', '☑', 'Row', 'Cell']) {
    await page.getByText(text, { exact: true }).waitFor();
  }
  assert.equal(await page.getByText('Moved away').count(), 0);
});

test('all rows of a long sheet are laid out in the end, or screen readers would not know them', async () => {
  const rows = Array.from({ length: 600 }, (_, row) => `<row><c><v>${row + 1}</v></c></row>`);
  await openChat({ 'long.xlsx': await packWorkbook(rows.join('')) });
  await openLink('long.xlsx');
  const last = panel.frameLocator('iframe:visible').getByRole('cell', { name: '600', exact: true });
  await last.waitFor({ state: 'attached' });
  const isLaidOut = () => last.evaluate((cell) => cell.checkVisibility({ contentVisibilityAuto: true }));
  await waitFor('the last row to be laid out', isLaidOut);
  assert.ok(!(await last.evaluate((cell) => cell.getBoundingClientRect().top < innerHeight)), 'it has come into view');
});

test('a long sheet of wrapped text stands at the same row after the agent has changed it', async () => {
  // The rows above are not laid out by then, as on a busy machine.
  await using _busy = await page.addInitScript(() => {
    window.requestIdleCallback = () => 0;
  });
  const wrapping = '<cellXfs><xf/><xf applyAlignment="1"><alignment wrapText="1"/></xf></cellXfs>';
  const rows = Array.from(
    { length: 600 },
    (_, row) =>
      `<row><c><v>${row + 1}</v></c><c s="1" t="inlineStr"><is><t>${'some words '.repeat(9)}</t></is></c></row>`,
  );
  const chat = await openChat({ 'long.xlsx': await packWorkbook(rows.join(''), wrapping) });
  await openLink('long.xlsx');
  const cell = (text: string) => panel.frameLocator('iframe:visible').getByRole('cell', { name: text, exact: true });
  const row = cell('500').first();
  await row.evaluate((element) => element.scrollIntoView());
  writeFileSync(
    chat.path('long.xlsx'),
    await packWorkbook(rows.with(0, '<row><c><v>7777</v></c></row>').join(''), wrapping),
  );
  await cell('7777').waitFor({ state: 'attached' });
  const isInView = () =>
    row.evaluate(
      (element) => Math.abs(element.getBoundingClientRect().top) < element.ownerDocument.documentElement.clientHeight,
    );
  await waitFor('the row to be in view again', isInView);
});

test('a text is saved with the same keys on a Cyrillic keyboard', async () => {
  const chat = await openChat({ 'notes.txt': 'one' });
  await openLink('notes.txt');
  await typeAtEnd(' two');
  await unsavedMark.waitFor();
  const session = await page.context().newCDPSession(page);
  const pressed = { key: 'ы', code: 'KeyS', windowsVirtualKeyCode: 83, modifiers: 2 };
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...pressed });
  await unsavedMark.waitFor({ state: 'detached' });
  assert.equal(chat.readFile('notes.txt'), 'one two');
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...pressed });
  await session.detach();
});

test('a document stands where it was left after a look at another tab or chat, and when the panel was folded', async () => {
  const chat = await openChat({ 'a.txt': 'one', 'sales.xlsx': readSampleDocument('sales.xlsx') });
  await openLink('a.txt');
  await typeAtEnd(' mine');
  await openLink('sales.xlsx');
  const secondSheet = panel.frameLocator('iframe:visible').getByText('Second sheet');
  await panel.frameLocator('iframe:visible').getByRole('button', { name: '备注' }).click();
  await secondSheet.waitFor();
  await tab('a.txt').click();
  await waitForEditor('one mine');
  await secondSheet.waitFor({ state: 'detached' });
  await page.keyboard.press('Control+s');
  await unsavedMark.waitFor({ state: 'detached' });
  await tab('sales.xlsx').click();
  await secondSheet.waitFor();

  await openChat({});
  await panel.waitFor({ state: 'detached' });
  await app.visit(`/conversation/${chat.id}`);
  await secondSheet.waitFor();
  await button('Collapse panel').click();
  await panel.waitFor({ state: 'detached' });
  await link('sales.xlsx').click();
  await secondSheet.waitFor();
});

test('a click on the link of a PDF, and a return to its chat, show what the agent has written into it since', async () => {
  const chat = await openChat({ 'short.pdf': readSampleDocument('short.pdf') });
  await openLink('short.pdf');
  await panel.locator('iframe:visible').evaluate((frame) => frame.setAttribute('data-old', ''));
  writeFileSync(chat.path('short.pdf'), readSampleDocument('short.pdf'));
  await changedMark.waitFor();
  await link('short.pdf').click();
  await panel.locator('iframe:visible:not([data-old])').waitFor();
  await changedMark.waitFor({ state: 'detached' });

  await panel.locator('iframe:visible').evaluate((frame) => frame.setAttribute('data-old', ''));
  await openChat({});
  writeFileSync(chat.path('short.pdf'), readSampleDocument('short.pdf'));
  await app.visit(`/conversation/${chat.id}`);
  await panel.locator('iframe:visible:not([data-old])').waitFor();
});

test('a PDF can be downloaded, and its viewer knows the file’s name', async () => {
  await openChat({ 'Ärger_#1.pdf': readSampleDocument('short.pdf') });
  await openLink('Ärger_#1.pdf');
  const address = await panel.locator('iframe:visible').getAttribute('src');
  assert.equal(decodeURIComponent(new URL(address ?? '').pathname.split('/').at(-1) ?? ''), 'Ärger_#1.pdf');
  await button('Download').waitFor();
});

test('a link leads to a file whose name holds escapes, as that of a download does', async () => {
  await openChat({ 'M%C3%A4rz%202.txt': 'In spring' });
  await openLink('M%C3%A4rz%202.txt');
  await waitForEditor('In spring');
});

test('a deliverable opens as a table, which takes the chat’s place when maximised or on a phone', async () => {
  await view.visit('delivered');
  await messages.getByRole('button', { name: 'Open Sales' }).click();
  await panel.getByRole('cell', { name: 'North' }).waitFor();
  await button('Maximize').click();
  await view.composer.waitFor({ state: 'hidden' });
  await app.visit('/guid');
  await page.getByTestId('guid-input').waitFor();
  await view.visit('delivered');
  await messages.getByRole('button', { name: 'View details' }).click();
  await view.composer.waitFor();
  await tab('sales.tsv').waitFor();
  assert.equal(await panel.getByRole('tab').count(), 1);

  await page.setViewportSize({ width: 380, height: 750 });
  await page.getByTestId('preview-column').getByRole('cell', { name: 'North' }).waitFor();
  await view.composer.waitFor({ state: 'hidden' });
  await button('Collapse panel').click();
  await view.composer.waitFor();
});

test('a tapped diagram is larger than in its reply, also on a phone', async () => {
  await page.setViewportSize({ width: 1400, height: 850 });
  const chat = await openChat({});
  const steps = 'Draft --> Review --> Correction --> Approval --> Done';
  writeFileSync(chat.path('reply.md'), `\`\`\`mermaid\ngraph LR\n${steps}\n\`\`\``);
  await chat.talk('read reply.md');
  await page.setViewportSize({ width: 380, height: 750 });
  const measure = async (place: Locator) =>
    (await place.locator('svg', { hasText: 'Draft' }).boundingBox())?.width ?? 0;
  const widthInReply = await measure(messages);
  await messages.getByRole('button', { name: 'Mermaid Diagram' }).click();
  const width = await measure(page.getByRole('dialog', { name: 'Mermaid Diagram' }));
  assert.ok(width > widthInReply, `${width} px after ${widthInReply} px`);
  await page.keyboard.press('Escape');
});

test('an office document and the watching of files come back with the backend', async () => {
  await page.setViewportSize({ width: 1400, height: 850 });
  const chat = await openChat({ 'sales.xlsx': readSampleDocument('sales.xlsx'), 'a.txt': 'one' });
  const frame = panel.frameLocator('iframe:visible');
  await openLink('a.txt');
  await typeAtEnd(' mine');
  await openLink('sales.xlsx');
  await frame.getByText('1,234.50').waitFor();

  const { backend } = app.getPids();
  assert.ok(backend);
  process.kill(backend, 'SIGKILL');
  writeFileSync(chat.path('a.txt'), 'two');
  writeFileSync(chat.path('sales.xlsx'), readSampleDocument('sales-changed.xlsx'));
  await frame.getByText('9,876.00').waitFor();
  await tab('a.txt').click();
  await changedMark.waitFor();
});
