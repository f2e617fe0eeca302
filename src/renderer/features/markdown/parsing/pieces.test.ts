/*
 * Draws each text to HTML twice, once whole and once in pieces, and expects the same result apart
 * from gaps that the styles close. The pieces come from `cutIntoPieces`, and `countNotesOn`
 * carries the footnote numbers from one piece to the next. The count of pieces is checked as well,
 * since a text left whole would always look right.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import { countNotesOn } from './notes.ts';
import { cutIntoPieces, type TextPiece } from './pieces.ts';
import { markdownPreviewRehypePlugins as rehypePlugins } from './raw-html.ts';
import { markdownPreviewRemarkPlugins as remarkPlugins } from './syntax.ts';

/**
 * Both drawings use the same plugins, so a difference can only come from the cutting. The whole
 * text has no `earlierNotes` and gets the plain options.
 */
const draw = (piece: TextPiece) =>
  renderToStaticMarkup(
    createElement(Markdown, { remarkPlugins, rehypePlugins, remarkRehypeOptions: countNotesOn(piece) }, piece.text),
  );
/** The styles let two lists in a row look like one, and an item with a paragraph like one without. */
const withoutGaps = (html: string) =>
  html
    .replace(/(?<=^|>)\n+(?=<|$)/g, '')
    .replace(/<\/ul><ul>|<\/ol><ol start="\d+">/g, '')
    .replace(/<li><p>(.*?)<\/p>/g, '<li>$1');

// The number is the count of pieces expected. In "a list with numbers", cuts fall before "4." and
// the first "5."; the repeated "5." is drawn as 6, so the numbers behind it no longer match and
// the rest stays together, which gives 3.
for (const [name, text, count] of [
  ['paragraphs and a table', '\uFEFF# One\r\n\r\ntwo\r\n\r\n| a |\r\n|---|\r\n| b |', 3],
  ['prose', '# A\nb\n\n- c\n\n- d\n\n  e\n\n**f**\n\n> g\n\n汉\n\n    h\n\n    i', 5],
  ['a table between lists', '- a\n\n| b |\n|---|\n| c |\n\n- d\n\n| e |\n|---|\nf', 4],
  ['code with a shorter fence inside', '````md\n```\n\ninside\n```\n\nstill\n````\n\nafter', 2],
  ['code that shows a list with code', '```md\n- ```\n\n# a\n\n```\n\nafter', 2],
  ['an indented fence', 'a\n\nb\n\n ```\n\nc\n ```\n\nd', 3],
  ['code in lists', '- ```js\n  a\n\n  b\n  ```\n1. c\n   ```\n   d\n   ```\n\ne', 2],
  ['a fence that begins a list item', '- ```\n  code\n  ```\n\nafter\n\n```\na\n\nb\n```', 3],
  ['a fence that ends with its list item', '- ```\n  code\n\nafter\n\n```\na\n\nb\n```', 3],
  ['code in a quotation', '> ```\n> a\n\nb\n\n```\nc\n\nd\n```', 3],
  ['a formula', 'a\n\n$$\nb\n\nc\n$$\n\nd $$e$$\n\n$$f$$\n\ng', 5],
  ['a loose list', '1. one\n\n1. two\n\n   more\n\nafter', 2],
  ['a list with numbers', '3. a\n4. b\n   - c\n5. d\n5. e\n6. f\n7. g', 3],
  ['numbers that begin no list', 'a\n2. b\n3. c\n- d\n- e\n* f\n* g', 3],
  ['an element and a comment', '<details>\n\ninside\n\n</details>\n\n<!--\n\nhidden\n\n-->\n\n`<div>`\n\nafter', 4],
  ['links defined elsewhere', '[One] and [x][two]\n\n[one]: /1\n[two]: /2 "Two"\n\n[one]\n\n[one]: /later', 4],
  [
    'footnotes',
    'One[^b] `[^a]`\n\n[^a]: A\nlazy\n\n    more\n\ntwo[^A] [^b] [^none]\n[^b]: B[^c]\n# three\n\n[^a]\n\n[^c]: [C]\n\n[c]: /c',
    6,
  ],
  ['links beside footnotes', 'One[^a] [Two]\n\n    code\n\nthree\n\n[^a]: A\n\n[two]: /2', 4],
  [
    'links defined below comments and headings',
    '[One] [two] [three]\n\n<!-- off -->\n[one]: /1\n<!--\noff -->\n[two]: /2\n\nTitle\n==\n[three]: /3',
    3,
  ],
  ['footnotes in a quotation', 'One[^a]\n\ntwo\n\n> [^a]: A', 1],
] as const) {
  test(`drawn in pieces, a text looks the same: ${name}`, () => {
    // With a limit of 1, a single line fills a piece, so a cut is made wherever the rules allow
    // one.
    const pieces = cutIntoPieces(text, 1);
    assert.equal(withoutGaps(pieces.map(draw).join('')), withoutGaps(draw({ text: text.replaceAll('\r', '') })));
    assert.equal(pieces.length, count);
  });
}
