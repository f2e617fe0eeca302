import assert from 'node:assert/strict';
import { test } from 'node:test';
import { grantsToRun } from './command-grants.ts';

const grantsOf = (command: string) => new Set(grantsToRun(command, '/home/ada/shop'));

for (const [allowed, later, isCovered] of [
  ['ls -l | wc', 'wc a 2>&1; ls b >/dev/null', true],
  ['echo a > notes', 'echo a > notes', true],
  ['echo a > notes', 'echo a > ~/.profile', false],
  ['echo a', 'echo a2>&1.txt', false],
  ['echo a', 'ec2>&1ho a', false],
  ['echo a', 'echo a >/dev/null.txt', false],
  ['echo a', 'echo\u00a0/../evil', false],
  ['/bin/sh -c true', '/bin/sh -c "rm b"', false],
  ['/usr/bin/env ls', '/usr/bin/env rm b', false],
  ['python3.12 a.py', 'python3.12 -c "import evil"', false],
  ['find . -name a', 'find . -exec rm {} +', false],
  ['git status', 'git status', true],
  ['git status', "git -c alias.z='!touch b' z", false],
  ['tar -tf a.tar', 'tar -tf a.tar --to-command=b', false],
  ['cat a', './cat a', false],
  ['cat a', "cat -n src/b /home/ada/shop/c '/home/ada/shop/d'", true],
  ['cat a', 'cat /etc/passwd', false],
  ['cat a', 'cat "/etc/passwd"', false],
  ['cat a', 'cat /home/ada/shop2/b', false],
  ['cat a', 'cat ~/.ssh/id_rsa', false],
  ['cat a', "cat .''./b", false],
  ['grep a b', 'grep -f/etc/passwd b', false],
  ['cd src; cat a', 'cd; cat .ssh/id_rsa', false],
  ['cat /etc/hosts', 'cat /etc/hosts', true],
  ['grep a b', `grep -n 'import .*(x|y)$' b; grep "a\\|b" c`, true],
  ['cat a', String.raw`cat "\\"; touch b; cat "\\"`, false],
  ['cat a', String.raw`cat 'a\'; touch b; cat 'c'`, false],
  ['cat a', "cat a # '\ntouch b # '", false],
  ['cat a', 'cat "$(touch b)"', false],
  ['cat a', "'cat a' b", false],
  ['cat a', "cat '/home/ada/shop''2/b'", false],
  ['cat a', 'cat .*/b', false],
  ['jq . a', `jq 'import "/etc/a" as $a; $a' b`, false],
  ['cat /etc/hosts', 'cat a', false],
] as const) {
  test(`"always" for \`${allowed}\` ${isCovered ? 'covers' : 'does not cover'} \`${later}\``, () => {
    assert.equal(grantsOf(later).isSubsetOf(grantsOf(allowed)), isCovered);
  });
}

test('a workspace with blanks in its name is known by its path', () => {
  const later = grantsToRun("cd '/home/ada/my shop' && cat /home/ada/my\\ shop/a", '/home/ada/my shop');
  assert.deepEqual(later, ['program:cd', 'program:cat']);
  assert.notDeepEqual(grantsToRun('cat /home/ada/my shop/a', '/home/ada/my shop'), ['program:cat']);
});
