/*
 * Checks how addresses in a document and its stylesheets are resolved within a workspace and
 * replaced by what they point to. Images read as their own resolved path, so the expected text
 * shows which path was asked for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../../../../test/support/page-globals.ts';
import { hasRelativeAssets, inlineWorkspaceAssets } from './inline.ts';
import { resolveWorkspaceAssetPath } from './paths.ts';

silenceConsole();

/**
 * In a.css the last address climbs from /shop/site/css to /out.png, outside the workspace, and so
 * stays as written. The empty script counts as unreadable, and its tag stays too.
 */
const TEXTS: Record<string, string> = {
  '/shop/site/css/a.css': 'a { background: url(img/bg.png) } b { mask: url(#m); cursor: url("../../../out.png") }',
  '/shop/site/css/b.css': 'p { color: red }',
  '/shop/site/app.js': 'say("$& </script>")',
  '/shop/site/empty.js': '',
};
const read = {
  image: async ({ path }: { path: string }) => `data:${path}`,
  text: async ({ path }: { path: string }) => TEXTS[path] ?? null,
};

// A row with a single entry expects its document back unchanged. The encoded dots are decoded
// before the path is resolved, and /shop-other is outside /shop although it begins with the same
// letters. A deferred script moves to the very end, even behind the closing html tag.
for (const [html, inlined = html] of [
  [
    '<IMG alt="a" data-src="x" src=\'../img/a%20b.png?v=2#top\' width=1>',
    '<img alt="a" data-src="x" src="data:/shop/img/a b.png" width=1>',
  ],
  ['<img src="../../outside.png"><img src="a.png">', '<img src="../../outside.png"><img src="data:/shop/site/a.png">'],
  ['<img src="%2e%2e/%2e%2e/shop-other/a.png">'],
  ['<img src="HTTPS://example.org/a.png"><script src="//example.org/a.js"></script>'],
  ['<link rel="icon" href="favicon.png">'],
  [
    '<link href="css/a.css?v=2">',
    '<style>a { background: url("data:/shop/site/css/img/bg.png") } b { mask: url(#m); cursor: url("../../../out.png") }</style>',
  ],
  [
    '<script defer data-async="1" src="app.js" async=""></script>',
    '<script data-async="1">say("$& <\\/script>")</script>',
  ],
  [
    '<script src="app.js" defer></script><link href="css/b.css" media="print"><p></p></html>',
    '<style media="print">p { color: red }</style><p></p></html><script>say("$& <\\/script>")</script>',
  ],
  ['<script src="app.js">own()</script><script src="empty.js"></script>'],
] as const) {
  test(`${html} ${html === inlined ? 'stays' : 'is inlined'}`, async () => {
    assert.equal(await inlineWorkspaceAssets(html, '/shop/site/index.html', '/shop/', undefined, read), inlined);
  });
}

test('only addresses that lean on the folder count as relative assets', () => {
  // The icon counts because every link with a relative address does, whether or not it would be
  // inlined. A data address needs no folder, and an ordinary anchor loads nothing into the page.
  const documents = ['<link rel="icon" href="a.png">', '<img src="data:,">', '<a href="next.html">'];
  assert.deepEqual(documents.map(hasRelativeAssets), [true, false, false]);
});

test('paths of Windows are resolved, and without a workspace every path is allowed', () => {
  // Backslashes become slashes in both the document path and the address.
  assert.equal(resolveWorkspaceAssetPath('C:\\proj\\index.html', 'img\\a.png', 'C:\\proj'), 'C:/proj/img/a.png');
  // The second step up from /shop would pass the root, so the path stays at the root.
  assert.equal(resolveWorkspaceAssetPath('file:///shop/index.html', '../../a.png'), '/a.png');
  assert.throws(
    () => resolveWorkspaceAssetPath('/shop/index.html', '/etc/a.png', '/shop'),
    /Path traversal blocked: "\/etc/,
  );
});
