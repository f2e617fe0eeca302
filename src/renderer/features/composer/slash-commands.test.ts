/*
 * Checks how commands are read, merged, filtered and cached, using the real functions without a
 * renderer. Most checks compare the names joined by blanks, so the order counts as well as the
 * choice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cacheSlashCommands, getCachedSlashCommands } from './slash-command-cache.ts';
import {
  filterSlashCommands,
  makeBuiltinCommand,
  mapAcpSlashCommands,
  mergeSlashCommands,
  parseRuntimeSlashCommands,
  type SlashCommandItem,
} from './slash-commands.ts';

const namesOf = (commands: SlashCommandItem[]) => commands.map(({ name }) => name).join(' ');
const open = makeBuiltinCommand('open', 'Add File');

test('the commands of a capability record are read from every form in which agents report them', () => {
  // Only the first entry survives: an empty description is still a description, "bare" has none,
  // and the last two are no records.
  const commands = [{ command: '/init', description: '' }, { name: 'bare' }, 'rubbish', null];
  for (const [capabilities, expected] of [
    [{ available_commands: commands }, 'init'],
    [{ available_commands: JSON.stringify({ commands }) }, 'init'],
    [{ handshake: { available_commands: { available_commands: commands } } }, 'init'],
    [{ available_commands: '{broken' }, ''],
    [undefined, ''],
  ] as const) {
    assert.equal(namesOf(parseRuntimeSlashCommands(capabilities)), expected);
  }
});

test('skills are offered only when the agent has no commands, and a built-in name cannot be taken over', () => {
  const sources = {
    builtinCommands: [open],
    selectedSkills: ['pdf'],
    descriptionByName: new Map(),
    skillFallbackDescription: 'Skill',
  };
  const agentCommands = mapAcpSlashCommands(['open', 'review'].map((name) => ({ name, description: 'Its own' })));
  assert.equal(namesOf(mergeSlashCommands(sources)), 'open pdf');
  // The agent's own "open" yields to the built-in one from the earlier list, and "pdf" is gone
  // because the agent has commands.
  assert.deepEqual(mergeSlashCommands({ ...sources, agentCommands }), [open, agentCommands[1]]);
});

test('only a slash and one word ask for commands, and a whole name for its own first', () => {
  // "op" stands last on purpose: "/op" must bring it to the front, while "open" and "copy", which
  // contain it, keep their order.
  const commands = [open, makeBuiltinCommand('copy', 'Copy'), makeBuiltinCommand('op', 'Whole')];
  for (const [text, expected] of Object.entries({
    '/': 'open copy op',
    '/op': 'op open copy',
    '/PY': 'copy',
    '/ ': '',
    'a/op': '',
    '/open ': '',
    '/op\n': '',
  })) {
    assert.equal(namesOf(filterSlashCommands(text, commands)), expected, text);
  }
});

test('known commands are kept for five minutes and fifty conversations', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  // These are 51 conversations, so storing the last one pushes out "c0".
  for (let index = 0; index <= 50; index++) cacheSlashCommands(`c${index}`, [open]);
  // An empty list is not stored and must leave the earlier entry for "c1" in place.
  cacheSlashCommands('c1', []);
  t.mock.timers.tick(299_000);
  assert.deepEqual([getCachedSlashCommands('c0'), getCachedSlashCommands('c1')], [undefined, [open]]);
  // The clock now stands at 301 seconds, just past the limit of 300.
  t.mock.timers.tick(2000);
  assert.equal(getCachedSlashCommands('c1'), undefined);
});
