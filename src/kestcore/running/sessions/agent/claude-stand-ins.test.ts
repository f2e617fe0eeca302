import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { createRepository } from '../../../../../test/support/git.ts';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import { createStandIns } from './claude-stand-ins.ts';

const permissions = { allow: ['Bash(git fetch *)'] };
const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: 'touch ran' }] }] };

for (const { name, firstStart, firstUse, taken, make = writeFiles } of [
  {
    name: 'what Claude was allowed before there were stand-ins',
    firstStart: '2999-01-01',
    firstUse: 1,
    taken: true,
  },
  { name: 'what came later, as with a pull', firstStart: '2000-01-01', firstUse: 1, taken: false },
  { name: 'what lies where Claude never worked', firstStart: '2999-01-01', firstUse: undefined, taken: false },
  { name: "what lay there before Claude's first chat", firstStart: '2999-01-01', firstUse: 1e15, taken: false },
  {
    name: 'what the repository itself brings along',
    firstStart: '2999-01-01',
    firstUse: 1,
    taken: false,
    make: createRepository,
  },
]) {
  test(`${name} ${taken ? 'counts on, but no command beside it' : 'does not count'}`, async () => {
    using folder = createTemporaryFolder();
    const path = join(folder.path, 'repository');
    make(path, { '.claude/settings.local.json': JSON.stringify({ permissions, hooks }) });
    const standIns = createStandIns(folder.path);
    utimesSync(join(folder.path, 'claude-folders/first-start'), 0, new Date(firstStart));
    const place = { path, findFirstUse: () => firstUse };
    // Two chats that begin at once.
    const [standIn = ''] = await Promise.all([standIns.provide(place), standIns.provide(place)]);
    const settings = JSON.parse(readFileSync(join(standIn, '.claude/settings.local.json'), 'utf8'));
    assert.deepEqual(settings, taken ? { permissions } : {});
  });
}

test('what Claude was always allowed in a folder does not hold for another one that takes its place', async () => {
  using folder = createTemporaryFolder();
  const place = { path: join(folder.path, 'review'), findFirstUse: () => undefined };
  const standIns = createStandIns(folder.path);
  mkdirSync(place.path);
  writeFiles(await standIns.provide(place), { '.claude/settings.local.json': JSON.stringify({ permissions }) });
  await standIns.provide(place);
  assert.deepEqual(await standIns.readPermissions(place), permissions);

  rmSync(place.path, { recursive: true });
  // File systems tell the time in steps of some milliseconds.
  await delay(50);
  mkdirSync(place.path);
  await standIns.provide(place);
  assert.equal(await standIns.readPermissions(place), undefined);
});

test('the stand-in of a folder that we made for a chat has its skills, and goes with it', async () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'own');
  const standIns = createStandIns(folder.path);
  const standIn = await standIns.provide({ path, ownProjectId: 'a', findFirstUse: () => undefined });
  writeFiles(path, { '.claude/skills/pear/SKILL.md': 'Pears' });
  assert.equal(readFileSync(join(standIn, '.claude/skills/pear/SKILL.md'), 'utf8'), 'Pears');
  await standIns.forget('a');
  assert.deepEqual([existsSync(standIn), existsSync(join(path, '.claude/skills/pear'))], [false, true]);
});
