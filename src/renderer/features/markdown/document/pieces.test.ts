import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import { markdownPreviewRehypePlugins as rehypePlugins } from '../parsing/raw-html.ts';
import { markdownPreviewRemarkPlugins as remarkPlugins } from '../parsing/syntax.ts';
import { cutIntoPieces } from './pieces.ts';

const draw = (text: string) => renderToStaticMarkup(createElement(Markdown, { remarkPlugins, rehypePlugins }, text));
const withoutGaps = (html: string) => html.replace(/(?<=^|>)\n+(?=<|$)/g, '');

for (const [name, text, count] of [
  ['paragraphs and a table', '\uFEFF# One\r\n\r\ntwo\r\n\r\n| a |\r\n|---|\r\n| b |', 3],
  ['code with a shorter fence inside', '````md\n```\n\ninside\n```\n\nstill\n````\n\nafter', 2],
  ['a fence that begins a list item', '- ```\n  code\n  ```\n\nafter\n\n```\na\n\nb\n```', 3],
  ['a formula', '$$\na\n\nb\n$$\n\n$$c$$\n\nafter', 3],
  ['a loose list', '1. one\n\n1. two\n\n   more\n\nafter', 2],
  ['an element and a comment', '<details>\n\ninside\n\n</details>\n\n<!--\n\nhidden\n\n-->\n\n`<div>`\n\nafter', 4],
  ['links defined elsewhere', '[One] and [x][two]\n\n[one]: /1\n[two]: /2 "Two"\n\n[one]\n\n[one]: /later', 4],
  ['footnotes', 'One[^a]\n\ntwo[^b]\n\n[^a]: A\n[^b]: B', 1],
] as const) {
  test(`drawn in pieces, a document looks the same: ${name}`, () => {
    const pieces = cutIntoPieces(text, 1);
    assert.equal(withoutGaps(pieces.map(draw).join('')), withoutGaps(draw(text.replaceAll('\r', ''))));
    assert.equal(pieces.length, count);
  });
}
