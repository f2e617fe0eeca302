import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatLocationBadge, parseLocalFileLink } from './file-links.ts';

for (const [address, filePath, badge, rawReference] of [
  ['/Users/me/a.ts', '/Users/me/a.ts', '', '/Users/me/a.ts'],
  ['/home/me/a.ts:12', '/home/me/a.ts', 'L12', '/home/me/a.ts:12'],
  ['/home/me/a.ts:12:5', '/home/me/a.ts', 'L12:5', '/home/me/a.ts:12:5'],
  ['/home/me/a.ts:12-20', '/home/me/a.ts', 'L12-L20', '/home/me/a.ts:12-20'],
  ['/home/me/a.ts#L10-L20', '/home/me/a.ts', 'L10-L20', '/home/me/a.ts#L10-L20'],
  ['/home/me/a.ts:12:5#L3', '/home/me/a.ts', 'L3', '/home/me/a.ts#L3'],
  ['C:%5Ccode%5Ca.ts:7', 'C:\\code\\a.ts', 'L7', 'C:\\code\\a.ts:7'],
  ['/C:/code/a.ts', 'C:/code/a.ts', '', 'C:/code/a.ts'],
  ['file:///C:/code/a.ts#L3', 'C:/code/a.ts', 'L3', 'C:/code/a.ts#L3'],
  ['/opt/app/config.yaml', '/opt/app/config.yaml', '', '/opt/app/config.yaml'],
  ['/Users/me/My%20Notes.md', '/Users/me/My Notes.md', '', '/Users/me/My Notes.md'],
  ['/tmp/100%', '/tmp/100%', '', '/tmp/100%'],
  ['/home/me/C%23%20notes/100%25.md:3', '/home/me/C# notes/100%.md', 'L3', '/home/me/C# notes/100%.md:3'],
  ['/home/me/%C3%96l%20#2.html', '/home/me/Öl #2.html', '', '/home/me/Öl #2.html'],
  ['/home/me/Part #2.md:7', '/home/me/Part #2.md', 'L7', '/home/me/Part #2.md:7'],
  ['/home/me/Ticket #12', '/home/me/Ticket #12', '', '/home/me/Ticket #12'],
  ['/opt/C#/a.cs#L3', '/opt/C#/a.cs', 'L3', '/opt/C#/a.cs#L3'],
]) {
  test(`${address} is a local file`, () => {
    const reference = parseLocalFileLink(address);
    assert.ok(reference);
    assert.deepEqual(
      [reference.filePath, formatLocationBadge(reference), reference.rawReference],
      [filePath, badge, rawReference],
    );
  });
}

test('web addresses, relative paths, routes and unknown fragments are no local files', () => {
  const addresses = ['', 'https://a.example/b/c.ts', '//a.example/b/c.ts', 'src/app.ts', './a.ts', '/opt/app/bin'];
  for (const address of [...addresses, '/a.txt', '/home/me/a.ts#L', '/home/me/a.ts#intro', 'file:///opt/tool']) {
    assert.equal(parseLocalFileLink(address), null, address);
  }
});
