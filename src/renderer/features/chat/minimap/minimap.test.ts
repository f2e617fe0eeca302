/*
 * Tests the minimap's pure functions without rendering: grouping rows into turns, finding turns by
 * keyword, cutting snippets and placing the panel.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, MessagePosition } from '../../../../common/records/message.ts';
import { placeMinimapPanel } from './placement.ts';
import { buildKeywordSnippet, buildMinimapItems, filterMinimapItems } from './turns.ts';

/**
 * The content serves as id as well. All rows share one time, since turns are built from the order
 * of the array.
 */
function text(position: MessagePosition, content: string): ChatMessage {
  return { id: content, conversation_id: 'chat', type: 'text', position, created_at: 0, content: { content } };
}

test('a turn is a message of the user with all answers to it', () => {
  // The welcome comes before any question and is dropped. The blank answer adds no stray space,
  // and the marker block is cut from the second question.
  const rows = [
    text('left', 'Welcome'),
    text('right', 'One'),
    text('right', ' Two\n lines\n\n[[KEST_FILES]]\n/a/b.png'),
    text('left', ' '),
    text('left', 'First'),
    text('left', 'Second\n'),
  ];
  assert.deepEqual(
    buildMinimapItems(rows).map(({ index, questionRaw, answerRaw }) => [index, questionRaw, answerRaw]),
    [
      [1, 'One', ''],
      [2, 'Two lines', 'First Second'],
    ],
  );
});

// Turns are also found by number, in digits or Chinese numerals: 第二 begins the names of 2, 20 and
// 21, but not of 12. The last keyword shows that characters special to a pattern are taken
// literally.
for (const { keyword, indexes } of [
  { keyword: '3', indexes: [3, 13] },
  { keyword: '第二', indexes: [2, 20, 21] },
  { keyword: '十一', indexes: [11, 21] },
  { keyword: 'c++ (a', indexes: [5] },
]) {
  test(`"${keyword}" finds the turns ${indexes}`, () => {
    const items = buildMinimapItems(
      Array.from({ length: 21 }, (_, at) => text('right', at === 4 ? 'In C++ (again)' : 'Why')),
    );
    assert.deepEqual(
      filterMinimapItems(items, keyword).map(({ index }) => index),
      indexes,
    );
  });
}

test('a snippet holds the keyword, and has an ellipsis only where it is cut', () => {
  const filler = 'x'.repeat(200);
  // Of 92 characters the keyword takes 3, which leaves 44 before it and 45 after it. At the end of
  // the text the unused room goes to the front, hence 89.
  assert.match(buildKeywordSnippet(`${filler}Fig`, 'fig'), /^…x{89}Fig$/);
  assert.match(buildKeywordSnippet(`${filler}Fig${filler}`, 'fig'), /^…x{44}Figx{45}…$/);
  assert.match(buildKeywordSnippet(filler, 'fig'), /^x{91}…$/);
});

test('the panel stands below the header, and inside the window', () => {
  const header = { left: 600, width: 600, bottom: 90 };
  assert.deepEqual(placeMinimapPanel({ width: 1200, height: 800 }, header, 9), {
    width: 864,
    height: 420,
    left: 324,
    top: 98,
  });
  // One turn wants 144 pixels and gets the minimum of 200. That leaves 50 above and below, so the
  // top of 60 moves up to 38.
  assert.deepEqual(placeMinimapPanel({ width: 360, height: 250 }, undefined, 1), {
    width: 336,
    height: 200,
    left: 12,
    top: 38,
  });
});
