import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createBlockSplitter } from './blocks.ts';
import { cutIntoPieces } from './pieces.ts';
import { parseMarkdown } from './syntax.ts';

const LOG = '2026-01-01 12:00:00 [info] started\n'.repeat(2_000);

test('a log without empty lines is drawn in parts, and none of it is lost', () => {
  const pieces = cutIntoPieces(LOG, 2_000).map(({ text }) => text);
  const blocks = createBlockSplitter(false)(LOG, true);
  for (const parts of [pieces, blocks]) {
    assert.ok(parts.length > 3 && parts.every((part) => part.length < 20_000));
    assert.equal(parts.join('\n').replace(/\n+/g, '\n').trim(), LOG.trim());
  }
});

test('a line without an end is drawn in parts, but for a picture in it', () => {
  assert.ok(cutIntoPieces(LOG.replaceAll('\n', ' '), 2_000).length > 2);
  assert.equal(cutIntoPieces(`![a b](data:image/png;base64,${'aB3+'.repeat(10_000)})`, 2_000).length, 1);
});

for (const [name, text, type] of [
  ['endless marks are shown as they are', '*a_'.repeat(10_000), 'text'],
  ['so is a quotation without a bottom', `${'>'.repeat(5_000)} a`, 'text'],
  ['a long listing stays code', `Look:\n\`\`\`json\n${'[[1,2],[3,4]]\n'.repeat(1_000)}\`\`\`\nend`, 'code'],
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
