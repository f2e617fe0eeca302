import assert from 'node:assert/strict';
import { test } from 'node:test';
import { holdWritesOnFullDisk } from './full-disk.ts';

/** Writes to the disk what has changed, as the browser does, and loses what finds no room. */
class BrowserStorage {
  readonly memory = new Map<string, string>();
  readonly disk = new Map<string, string>();
  isFull = false;
  lostWrites = 0;

  getItem(key: string): string | null {
    return this.memory.get(key) ?? null;
  }

  setItem(key: string, value: string): void {
    if (this.memory.get(key) === value) return;
    this.memory.set(key, value);
    if (this.isFull) this.lostWrites += 1;
    else this.disk.set(key, value);
  }

  removeItem(key: string): void {
    if (!this.memory.delete(key)) return;
    if (this.isFull) this.lostWrites += 1;
    else this.disk.delete(key);
  }
}

test('what is written on a full disk is readable at once, and stored when there is room', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const storage = new BrowserStorage();
  holdWritesOnFullDisk(storage, async () => !storage.isFull);
  const lookAgain = async () => {
    context.mock.timers.tick(3_000);
    await new Promise(setImmediate);
  };
  for (const key of ['draft', 'sent', 'queue']) storage.setItem(key, 'old');

  storage.isFull = true;
  storage.setItem('draft', 'typed before anybody knew');
  storage.removeItem('sent');
  await lookAgain();
  for (let letter = 0; letter < 20; letter += 1) storage.setItem('queue', `new ${letter}`);
  storage.setItem('other', 'new');
  await lookAgain();
  assert.equal(storage.lostWrites, 2);
  assert.deepEqual([storage.getItem('queue'), storage.getItem('sent')], ['new 19', null]);

  storage.isFull = false;
  await lookAgain();
  const stored = { draft: 'typed before anybody knew', queue: 'new 19', other: 'new' };
  assert.deepEqual(Object.fromEntries(storage.disk), stored);
});
