import assert from 'node:assert/strict';
import { test } from 'node:test';
import { convertMathDelimiters } from './math-delimiters.ts';

for (const [name, text, expected = text] of [
  ['brackets and parentheses become dollars', '\\[a\\] and \\(b\\), \\(c\\)', '$$a$$ and $b$, $c$'],
  ['a formula on lines of its own keeps them', '\\[\na\nb\n\\]', '$$\na\nb\n$$'],
  ['a formula that starts on the line of its bracket does not swallow what follows', '\\[a\nb\\]\nc', '$$a b$$\nc'],
  [
    'words in front of a formula leave the rest of the text alone',
    'So \\[\na\n\\]\n\n1. So: $$\n   a\n   $$\n\n- Cheap: $$\n- Fair: $$',
    'So $$ a $$\n\n1. So: $$    a    $$\n\n- Cheap: $$\n- Fair: $$',
  ],
  ['a formula behind words ends where it ends', 'So $$a$$\nwhere\n$$\nb\n$$\nc $$d\ne$$\n$$f$$'],
  ['a line break with its height opens nothing', '\\[\na \\\\[4pt] b\n\\]', '$$\na \\\\[4pt] b\n$$'],
  ['a formula may begin and end beside its dollars', '$$a\nb$$.\nc', '$$\na\nb.\n$$\nc'],
  ['words may follow it', '$$\na$$ so\n\n$$ – b\n$$ – c', '$$\na\n$$\nso\n\n$$ – b\n$$ – c'],
  ['also in a quotation', '> $$\n> a$$\n> b', '> $$\n> a\n> $$\n> b'],
  ['an empty line ends the search for its end', '$$ – cheap\n\nb $$\n'],
  [
    'prices stay in their formula',
    '\\(\\$1 + $2\\) and $3 \\times \\$4$',
    '$$$ \\$1 + \\$2 $$$ and $$$ 3 \\times \\$4 $$$',
  ],
  ['escaped brackets stay brackets', 'Dear \\[Name\\], see \\[[RFC](/rfc)\\]'],
  ['code stays as written', '`\\(a\\)`\n```\n\\[b\\]\n```\n~~~\n\\(c\\)\n~~~'],
  ['so does a fence that is still open', '```sh\nsed "s/\\(a\\)/b/"'],
  ['so does a fence inside a longer one', '````md\n```\n\\(a\\)\n```\n````'],
  ['a formula does not reach into a fence', '\\( a\n```\nb \\)\n```'],
] as const) {
  test(name, () => assert.equal(convertMathDelimiters(text), expected));
}
