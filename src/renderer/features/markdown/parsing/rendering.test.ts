import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { filterAddress } from './addresses.ts';
import { createBlockSplitter } from './blocks.ts';
import { groupTableRows } from './piped-table.ts';
import { RAW_HTML_PLUGINS } from './raw-html.ts';
import { STREAMING_TEXT_PLUGINS } from './syntax.ts';

function render(text: string, allowHtml = false, remarkPlugins = STREAMING_TEXT_PLUGINS): string {
  const rehypePlugins = allowHtml ? RAW_HTML_PLUGINS : [];
  return renderToStaticMarkup(
    createElement(Markdown, { remarkPlugins, rehypePlugins, urlTransform: filterAddress }, text),
  );
}

const withoutGaps = (html: string) => html.replace(/\n+(?=<)|(?<=>)\n+/g, '');

for (const { name, text, blockCount, allowHtml = false } of [
  { name: 'paragraphs and headings', text: '\n# A\nb\n#tag\n\nc\n===\n\n---\n> d\ne\n\n> f', blockCount: 6 },
  {
    name: 'loose and nested lists',
    text: '1. a\n\n2. b\n\n   ```\n   x\n\n   ```\n- ```js\n  y\n  ```\n\nz',
    blockCount: 3,
  },
  {
    name: 'fences',
    text: 'a\n````md\n```\n\nb\n```\n````\n~~~\n[key: string]: c\n~~~\n\n    d\n\n    e\nf',
    blockCount: 5,
  },
  {
    name: 'tables',
    text: 'a\n| b | c |\n|---|--:|\n| 1 | 2 |\nlazy\n\n| d |\n|---|\n| 3 |\n# e\n| f |\n|-|-|\n',
    blockCount: 5,
  },
  { name: 'display math', text: 'a\n\n$$\nb\n\nc\n$$\n\nd $$e$$', blockCount: 3 },
  { name: 'price classes', text: '$$ = 15 to 40\n$$$ = over 40\n\n- $$ – 20\n\n$$\nb\n$$', blockCount: 3 },
  { name: 'reference links', text: '[a][r]\n\nb\n\n[r]: https://a.example\n\nc', blockCount: 1 },
  { name: 'footnotes', text: 'a[^1]\n\nb\n\n[^1]: c', blockCount: 1 },
  { name: 'HTML around blocks', text: '<details>\n<br>\n\na\n\nb\n\n</details>\n\nc', blockCount: 2, allowHtml: true },
]) {
  test(`${name}, arriving letter by letter, look in blocks as they do whole`, () => {
    const split = createBlockSplitter(allowHtml);
    const assertSameLook = (blocks: string[], whole: string) =>
      assert.equal(
        withoutGaps(blocks.map((block) => render(block, allowHtml)).join('')),
        withoutGaps(render(whole, allowHtml)),
      );
    for (let length = 1; length <= text.length; length++) {
      const start = text.slice(0, length);
      const blocks = split(start, false);
      if (start.endsWith('\n')) assertSameLook(blocks, start);
    }
    for (const blocks of [split(text, true), createBlockSplitter(allowHtml)(text, true)]) {
      assertSameLook(blocks, text);
      assert.equal(blocks.length, blockCount);
    }
  });
}

test('a text that is replaced is cut anew', () => {
  const split = createBlockSplitter(false);
  split('a\n\n[r]: /b\n', false);
  assert.deepEqual(split('c\n\nd\n\ne', false), ['c\n\n', 'd\n\n', 'e']);
  assert.deepEqual(split('', true), []);
});

test('a long list is cut between items, unless that would change their numbers', () => {
  const splitList = (marker: (index: number) => string) => {
    const items = Array.from({ length: 20 }, (_, index) => `${marker(index)} ${'word '.repeat(20)}\n    - inner\n`);
    return createBlockSplitter(false)(items.join(''), false);
  };
  assert.match(render(splitList((index) => `${index + 3}.`).at(-1) ?? ''), /^<ol start="22">/);
  assert.equal(splitList(() => '-').length, 2);
  assert.equal(splitList(() => '1.').length, 1);
});

test('a lone fence is read as the parser reads it', () => {
  for (const text of [
    '```js x\na\n\n  ```  \n',
    '```\n```',
    '~~~\na\n```\n~~~~',
    '````\na\n```\n',
    '```a`\n\nb',
    '```\n\n```',
  ]) {
    assert.equal(withoutGaps(render(text)), withoutGaps(render(text, false, [remarkGfm])), text);
  }
});

test('a growing table changes only in its last group of rows', () => {
  const head = '| a |\n|---|\n';
  const rows = Array.from({ length: 50 }, (_, index) => `| ${index} |\n`).join('');
  const groups = groupTableRows(`${head}${rows}| 5`) ?? [];
  const earlier = groupTableRows(head + rows.slice(0, 200))?.slice(0, -1) ?? [];
  assert.equal(groups.map((group) => group.slice(head.length)).join(''), `${rows}| 5`);
  assert.ok(earlier.length > 1);
  assert.deepEqual(earlier, groups.slice(0, earlier.length));
  assert.equal(groupTableRows(`${head}${rows}\ntext`), undefined);
});

test('"file://" is taken from addresses only', () => {
  const html = render('[a](file:///home/me/a.ts#L3) [b](C:/b.ts) `file:///c`\n```\nfile:///d\n```');
  for (const piece of ['href="/home/me/a.ts#L3"', 'href="C:/b.ts"', '>file:///c<', '>file:///d\n']) {
    assert.ok(html.includes(piece), piece);
  }
});

test('a Persian paragraph that begins with a Latin name reads from right to left', () => {
  assert.match(render('React را با `npm install react react-dom` نصب کنید.'), /^<p dir="rtl">/);
  assert.match(render('In Persian, "hello" is سلام.'), /^<p>/);
});

test('a bare address ends where a Chinese or Persian sentence goes on without a blank', () => {
  const findLinks = (text: string) => [...render(text).matchAll(/href="([^"]*)"/g)].map(([, address]) => address);
  for (const [text, ...addresses] of [
    [
      '见https://a.example/b，或www.a.example/c。(https://a.example/d)。',
      'https://a.example/b',
      'http://www.a.example/c',
      'https://a.example/d',
    ],
    ['打开http://localhost:3000查看', 'http://localhost:3000'],
    [
      'https://a.example/北京 https://a.example/b_(c)。',
      'https://a.example/%E5%8C%97%E4%BA%AC',
      'https://a.example/b_(c)',
    ],
    ['در https://a.example/b، ببینید', 'https://a.example/b'],
    ['[见，此](https://a.example/b，c) <ftp://a.example/，>', 'https://a.example/b%EF%BC%8Cc', ''],
  ] as const) {
    assert.deepEqual(findLinks(text), addresses, text);
  }
});

test('a range between two "~" is not struck out', () => {
  assert.equal(render('3~5天，约10~20个，~~不~~'), '<p>3~5天，约10~20个，<del>不</del></p>');
});

test('a link may name a file with blanks', () => {
  const html = render(
    'See [the **report**](a.md), [Report](out/Report March (2).docx) and ![Plot](My plot.png).\n\n`[a](b c.md)`',
  );
  assert.match(
    html,
    /<a href="out\/Report%20March%20\(2\).docx">Report<\/a> and <img src="My%20plot.png" alt="Plot"\/>\./,
  );
  assert.match(html, /<code>\[a]\(b c.md\)<\/code>/);
  assert.match(render('[a.py](/my code/a.py#L4-L9)'), /href="\/my%20code\/a.py#L4-L9"/);
  assert.equal(render('[x](see the notes) [y] (a b.md)').includes('<a'), false);
});

test('hostile markup loses everything that could run, load a page or restyle the window', () => {
  const hostile = [
    '<script>alert(1)</script><style>*{color:red}</style><iframe src="https://a.example"></iframe>',
    '<img src="x" onerror="alert(1)"><svg onload="alert(1)"></svg><form action="/x"><button>b</button></form>',
    '<a href="java&#9;script:alert(1)">a</a> <a href="file://javascript:alert(1)">a</a> [a](data:text/html,alert)',
    '<meta http-equiv="refresh" content="0"><base href="/"><p style="position:fixed" class="x"><kbd>kept</kbd></p>',
  ].join('\n\n');
  const html = render(hostile, true);
  assert.doesNotMatch(html, /alert|color|style|class|<(iframe|svg|form|button|meta|base)/);
  assert.match(html, /<kbd>kept/);
  assert.doesNotMatch(render(hostile), /<(?!\/?(p|a|br)\b)/);
});

test('a cell can hold a line break, also where HTML is shown as text', () => {
  assert.match(
    render('| a |\n|---|\n| b<br>c<br/>`<br>`<b> |'),
    /b<br\/>\s*c<br\/>\s*<code>&lt;br&gt;<\/code>&lt;b&gt;/,
  );
});

test('prices and variables are no formulas', () => {
  for (const text of [
    '$5 and then $10',
    '**$5**-$10',
    '$5 ($10)',
    '$HOME or $PATH',
    'from $[Lowest] to $[Highest]',
    '5 $ par mois, 20 $ par an',
    '每月5$，大的10$。',
    'the bar ($$) and the terrace ($$)',
    'USD ($) or CAD ($)',
  ]) {
    assert.equal(render(text), render(text, false, [remarkGfm]), text);
  }
  assert.match(render('10$^6$ from 1 $(0, 0)$ to 2 $(3, 4)$'), /10<.*>\^6<.* 1 <.*>\(0, 0\)<.*>\(3, 4\)</);
  assert.match(render('$5 for $x$, $2y$ or $ z $'), /\$5 for .*math-inline">x<.*math-inline">2y<.*math-inline">z</);
});

test('emphasis ends in front of a letter where words have no blanks between them', () => {
  for (const text of ['**注意：**请先备份', 'この設定を**「保存」**して', '이것은 **중요(필수)**입니다']) {
    assert.match(render(text), /<strong>/, text);
  }
});

test('two dollars make display math inside a line too', () => {
  assert.match(render('a $$b$$ $c$ $$$ \\$5 $$$'), /math-display">b<.*math-inline">c<.*math-inline">\\\$5</);
});
