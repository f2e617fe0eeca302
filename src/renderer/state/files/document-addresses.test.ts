import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeMarkdownHtmlLinks, resolveRelativePath } from './document-addresses.ts';

test('a relative path cannot climb out of its root', () => {
  assert.equal(resolveRelativePath('docs/guide', '.././/a.png'), 'docs/a.png');
  assert.equal(resolveRelativePath('docs', '../../../etc/a.png'), 'etc/a.png');
});

test('wiki files come from the raw host, and only bare ampersands in addresses are escaped', () => {
  assert.equal(
    normalizeMarkdownHtmlLinks(`![a](https://github.com/o/r/wiki/a.png) b & c <img alt="&" SRC='d?e&f&amp;&#38;'>`),
    `![a](https://raw.githubusercontent.com/wiki/o/r/a.png) b & c <img alt="&" SRC='d?e&amp;f&amp;&#38;'>`,
  );
});
