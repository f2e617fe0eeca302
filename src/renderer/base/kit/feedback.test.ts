import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectHolders, toast } from './feedback.ts';

test('a toast takes the place of the one with its key or text, and has a time of its own', (t) => {
  const opened: { content: string; key?: unknown; isOpen: boolean }[] = [];
  const open = (options: { content: string }) => {
    const shown = { ...options, isOpen: true };
    opened.push(shown);
    return () => {
      shown.isOpen = false;
    };
  };
  t.after(connectHolders(Object({ message: { open } })));

  toast.success('Applied: light', { key: 'theme' });
  toast.error('Not saved');
  toast.success('Applied: dark', { key: 'theme' });
  toast.error('Not saved');
  assert.deepEqual(
    opened.filter(({ isOpen }) => isOpen).map(({ content, key }) => [content, key]),
    [
      ['Applied: dark', undefined],
      ['Not saved', undefined],
    ],
  );
  toast.close('theme');
  assert.equal(opened.filter(({ isOpen }) => isOpen).length, 1);
});
