import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseGuidRouteState } from '../../../base/navigation/route-state.ts';
import { applyRouteState, EMPTY_DRAFT, type GuidDraft } from './draft.ts';

const DRAFT: GuidDraft = { input: 'abc', files: [{ kind: 'local', path: '/a' }], dir: '/old' };

const EMPTY = { ...EMPTY_DRAFT, isPrefill: false };

const CASES: [name: string, state: unknown, isArrival: boolean, expected: GuidDraft][] = [
  ['coming back finds the draft again', undefined, true, DRAFT],
  ['a new chat starts empty, also from another page', { resetAssistant: true }, true, EMPTY],
  ['a chat with another assistant starts empty', { selectedAssistantId: 'b' }, true, EMPTY],
  ['a project row changes only the folder', { workspace: '/new' }, false, { ...DRAFT, dir: '/new' }],
  [
    'a prefill takes the place of the draft',
    { prefillPrompt: 'hi', prefillFiles: ['/b', 7] },
    true,
    { input: 'hi', files: [{ kind: 'upload', path: '/b' }], dir: '', isPrefill: true },
  ],
  [
    'a preserving prefill is appended',
    { prefillPrompt: 'hi', preservePrefillDraft: true },
    false,
    { ...DRAFT, input: 'abc\nhi' },
  ],
];

for (const [name, state, isArrival, expected] of CASES) {
  test(name, () => assert.deepEqual(applyRouteState(DRAFT, parseGuidRouteState(state), isArrival), expected));
}

test('a folder alone, or words that another page wrote, are not carried into the next visit', () => {
  for (const draft of [
    { ...EMPTY_DRAFT, dir: '/old' },
    { ...DRAFT, isPrefill: true },
  ]) {
    assert.deepEqual(applyRouteState(draft, {}, true), EMPTY);
  }
});
