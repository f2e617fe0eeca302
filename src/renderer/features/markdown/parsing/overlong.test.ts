/*
 * Puts very large generated texts through cutting and parsing, and checks that both keep to their
 * limits. `cutIntoPieces` and the block splitter must return several parts that still read as the
 * same words. `parseMarkdown` gets marks, accents and words in great number, and the types and
 * length of its tree show whether it gave up on a text, shortened it or kept it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createBlockSplitter } from './blocks.ts';
import { cutIntoPieces } from './pieces.ts';
import { parseMarkdown } from './syntax.ts';

/**
 * At 35 characters a line this makes 70,000, over four times `OVERLONG_CHARS`, so more than three
 * parts must come out.
 */
const LOG = '2026-01-01 12:00:00 [info] started\n'.repeat(2_000);
const ENTRIES = Array.from({ length: 2_000 }, (_, id) => ({ id, tags: ['a_b'], size: { width: -1, height: 2 } }));

for (const [name, text] of [
  ['a log', LOG],
  ['JSON', JSON.stringify(ENTRIES, null, 2)],
  ['JSON with tabs', JSON.stringify(ENTRIES, null, '\t')],
] as const) {
  test(`${name} without empty lines is drawn in parts, and none of it is lost`, () => {
    const pieces = cutIntoPieces(text, 2_000).map((piece) => piece.text);
    const blocks = createBlockSplitter(false)(text, true);
    // A cut may drop or move a line's indentation, so only the words and their order are compared.
    const read = (lines: string) => lines.replace(/\s+/g, ' ').trim();
    for (const parts of [pieces, blocks]) {
      assert.ok(parts.length > 3 && parts.every((part) => part.length < 20_000));
      assert.equal(read(parts.join('\n')), read(text));
      // A part that began with four blanks or a tab would turn into code.
      assert.ok(parts.every((part) => parseMarkdown(part).children.every(({ type }) => type === 'paragraph')));
    }
  });
}

test('a list that is not cut keeps the lines of its items', () => {
  // Each item says 1 while the cutter expects 2, 3 and so on, so it finds no item to cut before.
  const list = '1. one\n   goes on\n   and on\n'.repeat(1_000);
  assert.equal(cutIntoPieces(list, 2_000).length, 1);
});

test('a line without an end is drawn in parts, but for a picture in it', () => {
  assert.ok(cutIntoPieces(LOG.replaceAll('\n', ' '), 2_000).length > 2);
  assert.equal(cutIntoPieces(`![a b](data:image/png;base64,${'aB3+'.repeat(10_000)})`, 2_000).length, 1);
});

// The listing has 6,000 brackets and six backticks, which would pass the limit of 6,000 if fenced
// code were counted.
for (const [name, text, type] of [
  ['endless marks are shown as they are', '*a_'.repeat(10_000), 'text'],
  ['so is a quotation without a bottom', `${'>'.repeat(5_000)} a`, 'text'],
  ['so are underlined titles without end', 'a\n-\n'.repeat(10_000), 'text'],
  ['a long listing stays code', `Look:\n\`\`\`json\n${'[[1,2],[3,4]]\n'.repeat(1_000)}\`\`\`\nend`, 'code'],
  ['a line of 500 badges stays one', '[![a_b](c_d_e)](f_g_h) '.repeat(500), 'link'],
  ['a long list of links stays a list', '- [`a_b`](c_d)\n'.repeat(1_000), 'list'],
] as const) {
  test(name, () => {
    const { children } = parseMarkdown(text);
    const types = children.flatMap((node) => [
      node.type,
      ...('children' in node ? node.children : []).map((c) => c.type),
    ]);
    assert.ok(types.includes(type), types.slice(0, 5).join());
  });
}

for (const text of [`a${'\u0301'.repeat(1_000)}`, `\`\`\`\na${'\u0301'.repeat(1_000)}\n\`\`\``]) {
  test(`a heap of accents is cut down in ${text.startsWith('a') ? 'a text' : 'code'}`, () => {
    assert.ok(JSON.stringify(parseMarkdown(text).children).match(/\u0301/g)?.length === 30);
  });
}

for (const [name, text, isCut] of [
  ['a word without end is cut where it is shown', `a ${'aB3+'.repeat(300_000)} b`, true],
  ['so is one in a line of code', `a \`${'aB3+'.repeat(300_000)}\` b`, true],
  ['code that can be copied stays whole', `\`\`\`\n${'aB3+'.repeat(300_000)}\n\`\`\``, false],
  ['so does a text that is written without blanks', '季度报告。'.repeat(10_000), false],
] as const) {
  test(name, () => {
    const shown = JSON.stringify(parseMarkdown(text).children);
    assert.equal(shown.includes('…'), isCut);
    // Types and positions make the JSON longer than its source, unless a word was cut.
    assert.equal(shown.length < text.length, isCut);
  });
}
