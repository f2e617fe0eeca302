import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, MessagePosition } from '../../../common/records/message.ts';
import { buildConversationExportText, buildExportPath, proposeExportFileName } from './export/export-text.ts';
import { findTitle, getLastAssistantReplyText, listUserPrompts } from './message-texts.ts';

function row(position: MessagePosition, content: string): ChatMessage {
  return { id: content, conversation_id: 'c', created_at: 0, type: 'text', position, content: { content } };
}

test('earlier prompts come newest first, once each, with their files and conversations', () => {
  const sessions = '[[KEST_SESSIONS]]\nTrip\tid\t/w\n[[/KEST_SESSIONS]]';
  const text = 'sum up @docs/my\\ notes.md. @@Trip';
  const rows = [
    row('right', 'a'),
    row('left', 'x'),
    row('right', `${text}\n\n${sessions}\n\n[[KEST_FILES]]\n/w/docs/my notes.md\n/f.txt`),
    row('right', 'a'),
  ];
  const [newest, older, ...others] = listUserPrompts(rows);
  assert.deepEqual([newest, others], [{ text: 'a', files: [], sessions: [] }, []]);
  assert.equal(older?.text, text);
  assert.deepEqual(older.sessions, [{ id: 'id', name: 'Trip' }]);
  const names = older.files.map((file) => typeof file !== 'string' && [file.path, file.relativePath]);
  assert.deepEqual(names, [
    ['/w/docs/my notes.md', 'docs/my notes.md'],
    ['/f.txt', undefined],
  ]);
});

test('the last reply is the last one with something to read', () => {
  const rows = [
    row('left', '<think>hm</think>Yes[SKILL_SUGGEST]x[/SKILL_SUGGEST]'),
    row('left', '<think>only</think> '),
  ];
  assert.equal(getLastAssistantReplyText(rows, false), 'Yes');
  assert.equal(getLastAssistantReplyText(rows, true), undefined);
});

test('a title is the first line that says something', () => {
  for (const [text, title] of [
    ['##  Trip   plan\r\n\r\nmore', 'Trip plan'],
    ['```\nconst a = 1;', 'const a = 1;'],
    ['```ts\nconst a = 1;', '```ts'],
    [`${'a'.repeat(49)}😀`, 'a'.repeat(49)],
    ['---', 'fallback'],
  ] as const) {
    assert.equal(findTitle([row('right', text)], 'fallback'), title);
  }
});

test('an export has a header and a block for each message, and is named after the first question', () => {
  const conversation = { id: 'abcdef123456', name: 'Trip', type: 'acp' } as const;
  const rows = [row('right', 'Où aller / 旅行?'), row('left', 'North.\n')];
  const now = new Date(2026, 0, 5, 12);
  const header = `Conversation: Trip\nConversation ID: abcdef123456\nExported At: ${now.toISOString()}\nType: acp`;
  assert.equal(
    buildConversationExportText(conversation, rows, now),
    `${header}\n\nUser:\nOù aller / 旅行?\n\nAssistant:\nNorth.`,
  );
  assert.equal(buildConversationExportText(conversation, [], now), `${header}\n\nNo messages`);
  assert.equal(proposeExportFileName(conversation, rows, now), '2026-01-05-abcdef12-où-aller-旅行.txt');
});

test('a typed file name stays inside the folder', () => {
  assert.equal(buildExportPath('/w', '../a:b.TXT'), '/w/.._a_b.txt');
  assert.equal(buildExportPath('C:\\w', ' ', 2), 'C:\\w\\conversation (2).txt');
});
