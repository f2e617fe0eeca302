import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchesAssistantSearch, needsSearch, pillLimitForWidth, splitAssistants } from './bar-layout.ts';

test('the selected assistant is shown at every width', () => {
  const assistants = [...'abcde'].map((id) => ({ id }));
  for (const [widthPx, selectedId, expected] of [
    [720, 'b', 'abcd e'],
    [720, 'e', 'abce d'],
    [719, 'gone', 'abc de'],
    [459, 'c', 'c abde'],
  ] as const) {
    const { shown, hidden } = splitAssistants(assistants, pillLimitForWidth(widthPx), selectedId);
    assert.equal([shown, hidden].map((list) => list.map(({ id }) => id).join('')).join(' '), expected);
  }
});

test('a search is offered from the sixth row on, and also looks at the agent', () => {
  assert.deepEqual([needsSearch(20, 4), needsSearch(21, 4)], [false, true]);
  assert.ok(matchesAssistantSearch({ name: 'Writer' }, { backend: 'Codex' }, 'en-US', ' CODEX '));
  assert.ok(!matchesAssistantSearch({ name: 'Writer' }, undefined, 'en-US', 'undefined'));
});
