import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Confirmation } from '../../../../common/records/confirmation.ts';
import { followRequests } from './requests.ts';

const options = [{ label: 'Allow', value: 'allow' }];

/** Asks the one open request in a chat that takes everything. */
function ask(request: Partial<Confirmation>, place?: Parameters<typeof followRequests>[3]) {
  const open: Confirmation[] = [{ id: 'r', call_id: 'r', options, ...request }];
  const replies: unknown[] = [];
  const said: string[] = [];
  const listeners: Parameters<Parameters<typeof followRequests>[0]['onRequest']>[0][] = [];
  const requests = followRequests(
    {
      onRequest(listener) {
        listeners.push(listener);
        return () => {};
      },
      onFrame: () => () => {},
      listConfirmations: () => open,
      answer(_conversationId, _requestId, reply) {
        replies.push(reply);
        open.pop();
      },
    },
    'c',
    async (text) => [`${said.push(text)}`],
    place,
  );
  for (const hear of listeners) hear(Object({ conversationId: 'c' }));
  return { requests, replies, said, open };
}

test('what is too long to be read in a chat can be refused there, but not allowed', () => {
  for (const request of [
    { title: 'Write index.html', action: 'edit', command: 'x'.repeat(30_000) },
    {
      title: 'Write index.html',
      action: 'edit',
      file_changes: [{ file_name: '/w/a', file_diff: `\n@@${'x'.repeat(30_000)}` }],
    },
  ]) {
    const { requests, replies, said } = ask(request);
    using _ = requests;
    assert.match(said.join(), /^Write index\.html.*only be answered in Orvel Rure/s);
    requests.take('yes');
    assert.deepEqual(replies, []);
    requests.take('no');
    assert.deepEqual(replies, ['cancel']);
  }
  const page = 'x'.repeat(9_000);
  const { requests, said } = ask({
    action: 'exec',
    command: page,
    directory: '/other',
  });
  using _ = requests;
  assert.ok(said.join().includes(`${page}\nIn the folder /other`));
});

test('what would be written is told also where only the diff has it', () => {
  const file_diff = '--- /w/a.txt\n+++ /w/a.txt\n@@ -0,0 +1,1 @@\n+pear\n';
  const file = ask({ action: 'edit', file_changes: [{ file_name: '/w/a.txt', file_diff }] });
  using _ = file.requests;
  assert.match(file.said.join(), /: \n\/w\/a\.txt\n@@.*\n\+pear/);
});

for (const { name, endTurn } of [
  { name: 'was answered in a window', endTurn: false },
  { name: 'ended with its turn', endTurn: true },
]) {
  test(`a "yes" to a request that ${name} does not reach the assistant, but the next one does`, () => {
    const { requests, replies, said, open } = ask({ description: 'rm a.txt' });
    using _ = requests;
    open.pop();
    if (endTurn) requests[Symbol.dispose]();
    assert.equal(requests.take('Yes'), true);
    assert.match(said.at(-1) ?? '', /"Yes" was not passed on/);
    assert.equal(requests.take('yes'), false);
    assert.deepEqual(replies, []);
  });
}

test('a "yes" counts only for the question that it replies to', async () => {
  const { requests, replies, said } = ask({ description: 'rm a.txt' });
  using _ = requests;
  await Promise.resolve();
  assert.equal(requests.take('yes', '0'), true);
  assert.deepEqual(replies, []);
  assert.match(said.at(-1) ?? '', /was to something else.*rm a\.txt/s);
  requests.take('yes', '1');
  assert.deepEqual(replies, ['proceed_once']);
});

test('a command is shown as it is where its signs are markup, and cannot end the block that it stands in', () => {
  const command = 'make || rm -rf __tests__ || true\n`````\necho *';
  const { requests, said } = ask({ title: 'Shell', command: command }, { hasMarkup: true });
  using _ = requests;
  const [lead, block = '', end] = said.join().split('```');
  assert.deepEqual([lead, end], ['The assistant asks for permission:\n', '\nReply "yes" to allow it once, or "no".']);
  assert.equal(block.replaceAll('\u200b', ''), `\nShell\n${command}\n`);
});

test('a command cannot turn the direction of writing to read as another one', () => {
  const { requests, said } = ask({ title: 'Shell', command: 'echo "\u202e; touch a; echo \u2066#"' });
  using _ = requests;
  assert.match(said.join(), /echo "\[U\+202E\]; touch a; echo \[U\+2066\]#"/);
});

test('a command that is also the title is told once, since it runs once', () => {
  for (const hasMarkup of [false, true]) {
    const { requests, said } = ask({ title: 'make clean', command: 'make clean' }, { hasMarkup });
    using _ = requests;
    assert.equal(said.join().match(/make clean/g)?.length, 1);
  }
});
