import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isPictureOfText, namePastedFiles, trimPastedText } from './pasted-files.ts';

for (const { pasted, type, names } of [
  {
    pasted: ['image.png', 'IMAGE.PNG', 'a_2026-01-02_03-04-05.jpg'],
    type: 'image/png',
    names: ['image-1.png', 'image-2.png', 'image-3.jpg'],
  },
  { pasted: ['', 'photo', 'photo'], type: 'image/heic', names: ['image-1.png', 'photo', 'photo_2.png'] },
  { pasted: [''], type: 'image/jpeg', names: ['image-1.jpg'] },
  { pasted: ['a.txt', 'a.txt', 'a.exe', 'a.txt'], type: '', names: ['a.txt', 'a_2.txt', 'a_3.txt'] },
]) {
  test(`pasted files are named ${names.join(', ')}`, (t) => {
    t.mock.method(console, 'warn', () => {});
    let count = 0;
    const files = pasted.map((name) => new File([], name, { type }));
    const refused: string[] = [];
    const accepted = namePastedFiles(
      files,
      ['.png', '.jpg', '.txt'],
      () => ++count,
      (name) => refused.push(name),
    );
    assert.deepEqual(
      accepted.map(({ name }) => name),
      names,
    );
    assert.deepEqual(
      refused,
      pasted.filter((name) => name.endsWith('.exe')),
    );
  });
}

test('pasted text loses its last line breaks, and keeps other blanks', () => {
  assert.deepEqual(['a\n b \r\n \n ', 'a  '].map(trimPastedText), ['a\n b ', 'a  ']);
});

test('of copied cells the text is pasted, of a copied picture the picture', () => {
  const picture = new File([], 'image.png', { type: 'image/png' });
  const cells = 'Name\tAge\r\nAda\t36\r\n';
  for (const [files, text, expected] of [
    [[picture], cells, true],
    [[picture], '', false],
    [[picture], '/home/ada/image.png', false],
    [[picture, picture], cells, false],
    [[new File([], 'notes.txt', { type: 'text/plain' })], cells, false],
  ] as const) {
    assert.equal(isPictureOfText(files, text), expected, text);
  }
});
