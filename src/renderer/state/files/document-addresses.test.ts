import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeMarkdownHtmlLinks, resolveLinkedPath, resolveRelativePath } from './document-addresses.ts';

test('a relative path cannot climb out of its root', () => {
  assert.equal(resolveRelativePath('docs/guide', '.././/a.png'), 'docs/a.png');
  assert.equal(resolveRelativePath('docs', '../../../etc/a.png'), 'etc/a.png');
});

for (const [address, path] of [
  ['../a%20b.md#part', '/w/a b.md'],
  ['img/Plan #2.png?raw=true', '/w/docs/img/Plan #2.png'],
  ['a.ts:12:5', '/w/docs/a.ts'],
  ['#part', undefined],
  ['mailto:me@a.example', undefined],
] as const) {
  test(`in a document "${address}" leads to ${path ?? 'no other file'}`, () => {
    assert.equal(resolveLinkedPath('/w/docs/README.md', address), path);
  });
}

test('wiki files come from the raw host, and only bare ampersands in addresses are escaped', () => {
  assert.equal(
    normalizeMarkdownHtmlLinks(`![a](https://github.com/o/r/wiki/a.png) b & c <img alt="&" SRC='d?e&f&amp;&#38;'>`),
    `![a](https://raw.githubusercontent.com/wiki/o/r/a.png) b & c <img alt="&" SRC='d?e&amp;f&amp;&#38;'>`,
  );
});
