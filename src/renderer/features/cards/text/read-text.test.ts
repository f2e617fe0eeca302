/*
 * Checks how stored text rows are read, copied and dated, and how file paths are joined to a
 * workspace. Most cases go through readTextRow, once as a person's words and once as an agent's,
 * because the two are read by different rules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reply, row } from '../../../../../test/support/chat-rows.ts';
import { t } from '../../../../../test/support/english.ts';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import { formatMessageTime, readTextRow, toCopiedText } from './read-text.ts';

/**
 * The position alone makes the difference: on the right the text is read for blocks, otherwise it
 * is cleaned as a reply.
 */
const fromUser = (text: string) => readTextRow(reply('a', text, { position: 'right' }), t);
const fromAgent = (text: string) => readTextRow(reply('a', text), t);

test("the blocks of a user's message become its sender, mentions and files", () => {
  // Each block has something to be tolerated: a second field after reply_to, a session line with
  // too few fields, which is dropped, and a file list with a CRLF, a blank line and spaces around
  // a path.
  const shown = fromUser(
    [
      '[[KEST_SESSION_MESSAGE]]\nfrom: Planner\tp1\nworkspace: /w\nreply_to: p1\tignored\n[[/KEST_SESSION_MESSAGE]]',
      'Look',
      '[[KEST_SESSIONS]]\nNotes\tn1\tworkspace: /n\nbroken\tline\n[[/KEST_SESSIONS]]',
      '[[KEST_FILES]]\r\n/w/a.txt\n\n C:\\b \n',
    ].join('\n'),
  );
  assert.deepEqual(shown, {
    text: 'Look',
    format: 'plain',
    files: ['/w/a.txt', 'C:\\b'],
    sessions: [{ name: 'Notes', id: 'n1', workspace: '/n' }],
    source: { fromName: 'Planner', fromId: 'p1', workspace: '/w', replyTo: 'p1' },
  });
  // Copying puts the files in front of the text and leaves out the sender and the sessions.
  assert.equal(toCopiedText(shown), 'Files:\n- /w/a.txt\n- C:\\b\n\nLook');
});

test('only the last list of files counts, and it ends at the next block', () => {
  // The first marker and its path stay in the text as ordinary words, and so does everything from
  // the next block on.
  const { text, files } = fromUser('[[KEST_FILES]]\na.txt\n[[KEST_FILES]]\nb.txt\n[[OTHER]]\nrest');
  assert.deepEqual({ text, files }, { text: '[[KEST_FILES]]\na.txt\n[[OTHER]]\nrest', files: ['b.txt'] });
});

test('what a person typed is shown as typed unless it is a whole block', () => {
  // The first three have something other than bare paths in the list, the fourth has no end
  // marker, and the fifth names a sender without an id. The last two show that think tags and JSON
  // get no special treatment in a person's text.
  for (const text of [
    'See\n[[KEST_FILES]]\n/a.txt\nhttps://example.com/b.txt',
    'See\n[[KEST_FILES]]\n- a.txt',
    'See\n[[KEST_FILES]]\njust words',
    '[[KEST_SESSIONS]]\nNotes\tn1\t/n',
    '[[KEST_SESSION_MESSAGE]]\nfrom: Nobody\n[[/KEST_SESSION_MESSAGE]]',
    'Why does the model print </think> here?',
    '{"a":1}',
  ]) {
    // The strict comparison also proves that there is no source key, not even an undefined one.
    assert.deepEqual(fromUser(text), { text, format: 'plain', files: [], sessions: [] });
  }
});

test('a reply loses its thoughts and suggestions, and nothing else', () => {
  // Tags inside code stay, also where the code is still unfinished. A file marker means nothing in
  // a reply, the long number keeps all its digits because the text is not rewritten, and 42 is
  // valid JSON but no structure.
  for (const [given, text, format] of [
    ['< THINK >a\nb</think>Yes', 'Yes', 'markdown'],
    ['End it with `</think>`: `a("</think>")`', 'End it with `</think>`: `a("</think>")`', 'markdown'],
    ['Write:\n```\n<think>a</think>\n```', 'Write:\n```\n<think>a</think>\n```', 'markdown'],
    ['Half of it: `</think>', 'Half of it: `</think>', 'markdown'],
    ['<think>`a</think>Use `<think>`.', 'Use `<think>`.', 'markdown'],
    ['a lost start</thinking>Yes</think>!', 'Yes!', 'markdown'],
    ['Yes\n[skill_suggest]x[/SKILL_SUGGEST]\n', 'Yes', 'markdown'],
    ['a\n\n\n\nb\n[[KEST_FILES]]\n/a', 'a\n\n\n\nb\n[[KEST_FILES]]\n/a', 'markdown'],
    ['<think>x</think>{"id":12345678901234567890}', '{"id":12345678901234567890}', 'json'],
    ['42', '42', 'markdown'],
  ] as const) {
    assert.deepEqual(fromAgent(given), { text, format, files: [], sessions: [] });
  }
  // The turn's texts replace the row's own, so "b" appears once, and the text that is all thought
  // leaves no empty paragraph.
  assert.equal(toCopiedText(fromAgent('b'), [' a ', '<think>x</think>', 'b']), 'a\n\nb');
});

test('only the team system can announce a new context', () => {
  const content = JSON.stringify({ kind: 'context_reset', member_name: 'Ada', runtime_status: 'ready' });
  // The content is the same for both senders, so only the name can make the difference.
  const from = (senderName: string) => readTextRow(row('a', 'text', { content, teammateMessage: true, senderName }), t);
  assert.equal(from('team_system').text, 'Started a new context for Ada.');
  assert.equal(from('Bob').format, 'json');
});

test('only a relative path is joined to the workspace', () => {
  for (const [path, expected] of [
    ['./src\\a.ts', '/home/u/ws/src/a.ts'],
    ['/home/u/ws/src/a.ts', '/home/u/ws/src/a.ts'],
    ['C:\\a.ts', 'C:\\a.ts'],
    ['\\\\host\\a.ts', '\\\\host\\a.ts'],
  ] as const) {
    // The workspace ends with a slash here, which must not be doubled in the joined path.
    assert.equal(resolveWorkspaceFilePath(path, '/home/u/ws/'), expected);
  }
});

test('a time names its day unless that is today', () => {
  // Months count from 0, so 2 is March and prints as 03. The second comparison is exactly a year
  // later, which shows that the year counts although it is not printed.
  const time = new Date(2025, 2, 4, 9, 5).getTime();
  assert.equal(formatMessageTime(time, new Date(2025, 2, 4, 23)), '09:05');
  assert.equal(formatMessageTime(time, new Date(2026, 2, 4)), '03-04 09:05');
});
