import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rankFileMentions, toFileMentionItem } from './file-mention-ranking.ts';
import * as mentions from './mention-tokens.ts';

test('a mention starts at a boundary and ends at the next one that is not escaped', () => {
  for (const [text, files, sessions] of [
    ['see @@My\\ chat now', [], ['My chat']],
    ['a@@b a@b \\@c', [], []],
    ['请看@a.ts 和、@@计划', ['a.ts'], ['计划']],
    ['(@src/app.ts), @a\\ b @@x', ['src/app.ts', 'a b'], ['x']],
    ['@a\\\\ b @end\\', ['a\\', 'end\\'], []],
  ] as const) {
    assert.deepEqual(
      mentions.findFileMentions(text).map(({ query }) => query),
      files,
      text,
    );
    assert.deepEqual(
      mentions.findSessionMentions(text).map(({ query }) => query),
      sessions,
      text,
    );
  }
  assert.equal(mentions.parseFileMentionAt('@@foo', 5), undefined);
  assert.equal(mentions.parseSessionMentionAt('@@foo bar', 5)?.token, '@@foo');
  assert.equal(mentions.parseSessionMentionAt('@@foo bar', 6), undefined);
});

test('any name comes back whole from the text it was inserted into', () => {
  const name = 'Plan (v2), a\\b?';
  const { text, caret } = mentions.insertTokenAtCaret('askthem', 3, mentions.formatSessionMention(name));
  assert.equal(mentions.findSessionMentions(text)[0]?.query, name);
  assert.equal(text.slice(caret), 'them');
});

test('each mention keeps one conversation of that name', () => {
  const names = new Map([
    ['a', 'Plan'],
    ['b', 'Plan'],
    ['c', 'Gone'],
  ]);
  const selected = ['a', 'b', 'c', 'unnamed'].map((id) => ({ id }));
  assert.deepEqual(mentions.pruneSessionMentions('@@Plan', selected, names), [{ id: 'a' }, { id: 'unnamed' }]);
});

test('a sentence may end right behind a mention', () => {
  const selected = [{ id: 'a' }];
  const names = new Map([['a', 'Travel plan']]);
  for (const [text, isKept] of [
    ['compare with @@Travel\\ plan.', true],
    ["@@Travel\\ plan's end", true],
    ['@@Travel\\ planner', false],
    ['看@@Travel\\ plan，谢谢', true],
  ] as const) {
    assert.equal(mentions.pruneSessionMentions(text, selected, names).length > 0, isKept, text);
  }
  const tokens = mentions.findSessionMentions('@@Plan: @@Plan');
  assert.deepEqual(mentions.getMentionHighlightRanges([], new Set(), tokens, ['Plan', 'Plan']), [
    { start: 0, end: 6 },
    { start: 8, end: 14 },
  ]);
});

test('a removed file takes its mentions out of the text', () => {
  for (const [text, expected] of [
    ['see @a.md ', 'see '],
    ['@a.md and @b.md', 'and @b.md'],
    ['sum up @a.md, please', 'sum up, please'],
    ['@a.mdx', '@a.mdx'],
  ] as const) {
    assert.equal(mentions.removeFileMentions(text, ['a.md', '/w/a.md']), expected);
  }
});

test('files rank by their name before their path', () => {
  const best = ['x/app', 'x/App.ts', 'apple.txt', 'myapp.ts', 'app/index.ts', 'src/myapp/a.ts'];
  const items = ['other.ts', ...best.toReversed()].map((relativePath) =>
    toFileMentionItem({ fullPath: `/w/${relativePath}`, relativePath, name: relativePath.replace(/.*\//, '') }),
  );
  assert.deepEqual(
    rankFileMentions(items, ' app ').map(({ relativePath }) => relativePath),
    best,
  );
  assert.deepEqual(rankFileMentions(items, '  '), []);
});
