import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import { grantsToRun } from './command-grants.ts';

const folder = createTemporaryFolder();
after(folder.remove);
const shop = join(folder.path, 'my shop');
writeFiles(folder.path, { 'key.txt': 'private', 'my shop/a': '', 'my shop/src/b': '' });
// Links as a cloned repository can bring them.
symlinkSync('../key.txt', join(shop, 'notes.md'));
symlinkSync('../key.txt', join(shop, 'my notes'));
symlinkSync('../../key.txt', join(shop, 'src/list'));
symlinkSync('..', join(shop, 'docs'));

const grantsOf = async (command: string) => new Set(await grantsToRun(command, shop));

for (const [allowed, isCovered, laterCommands] of [
  [
    'cat a; cd src; ls | grep a && echo a',
    true,
    [
      `cat -n src/b '${shop}/a'`,
      'cat a 2>/dev/null | grep a > /dev/null 2>&1',
      `cd "${shop}" && ls -la src`,
      `grep -rn 'import .*(x|y)$' src --include="*.ts"`,
      String.raw`grep -n "a\|b" src/b || echo '$(none) #1; none'`,
      'echo "a"\'b\'\nls',
    ],
  ],
  [
    'cat a; cd src; ls | grep a && echo a',
    false,
    [
      // Out of the workspace.
      'cat /etc/passwd',
      'cat "/etc/passwd"',
      'cat ~/.ssh/id_rsa',
      `cat '${folder.path}/my shop2/b'`,
      "cat .''./key.txt",
      'cat src/../../key.txt',
      'cat .*/key.txt',
      'cat notes.md',
      "cat 'my notes'",
      'cat docs/key.txt',
      'cat docs/../key.txt',
      'cat *',
      'cd src; cat list',
      'cd src && cd . && cat list',
      'cd; cat .ssh/id_rsa',
      'cd -; cat a',
      'grep -f/etc/passwd a',
      'grep -fnotes.md a',
      'grep --file=notes.md a',
      'grep -nR private .',
      'grep --deref private .',
      'ls -LR',
      // Other commands.
      './cat a',
      "'cat a' b",
      'PATH=. cat a',
      'cat a & touch b',
      'cat a\rtouch b',
      'cat "$(touch b)"',
      String.raw`cat "\\"; touch b; cat "\\"`,
      String.raw`cat 'a\'; touch b; cat 'c'`,
      "cat a # '\ntouch b # '",
      'cat <(touch b)',
      'echo a > b',
      'echo a>b',
      'echo a 2>&1.txt',
      'echo a >/dev/null.txt',
      'ec2>&1ho a',
      'echo\u00a0a',
      'echo $KEY',
    ],
  ],
  // These do more than read, so they are covered to the letter.
  ['test -f a && cat a', false, ["test -v 'a[$(touch b)]'", "test -R 'a[$(touch b)]'", 'test -f b']],
  ['ps aux', false, ['ps ewwp 1']],
  ['date', false, ['date -s 2001-01-01', 'date -f notes.md']],
  ['jq . a', false, ['jq -n env', `jq 'import "/etc/a" as $a; $a' b`]],
  ['git status', false, ["git -c alias.z='!touch b' z", 'git status -s']],
  ['wc a', false, ['wc --files0-from=a', 'wc --fi=a']],
  ['find . -name a', false, ['find . -exec rm {} +']],
  ['cat /etc/hosts', false, ['cat a', 'cat /etc/passwd']],
  ['git status', true, ['git status']],
  ['echo a > notes', true, ['echo a > notes']],
  ['cat /etc/hosts', true, ['cat /etc/hosts']],
] as const) {
  test(`"always" for \`${allowed}\` ${isCovered ? 'covers' : 'does not cover'} \`${laterCommands[0]}\` and its like`, async () => {
    const granted = await grantsOf(allowed);
    for (const later of laterCommands) {
      assert.equal((await grantsOf(later)).isSubsetOf(granted), isCovered, later);
    }
  });
}
