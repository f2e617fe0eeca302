import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseGuidRouteState } from '../../../base/navigation/route-state.ts';
import { applyRouteState, EMPTY_DRAFT, type GuidDraft } from './draft.ts';

const DRAFT: GuidDraft = { input: 'abc', files: [{ kind: 'local', path: '/a' }], dir: '/old' };

const CASES: [name: string, state: unknown, isArrival: boolean, expected: GuidDraft][] = [
  ['coming back finds the draft again', { resetAssistant: true }, true, DRAFT],
  ['a new chat on the page starts empty', { resetAssistant: true }, false, EMPTY_DRAFT],
  ['a project row changes only the folder', { workspace: '/new' }, false, { ...DRAFT, dir: '/new' }],
  [
    'a prefill takes the place of the draft',
    { prefillPrompt: 'hi', prefillFiles: ['/b', 7] },
    true,
    { input: 'hi', files: [{ kind: 'upload', path: '/b' }], dir: '' },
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

test('a folder without a draft is not carried into the next visit', () => {
  assert.deepEqual(applyRouteState({ ...EMPTY_DRAFT, dir: '/old' }, {}, true), EMPTY_DRAFT);
});
