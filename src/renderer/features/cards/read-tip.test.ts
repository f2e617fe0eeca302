/*
 * Checks how readTip turns a stored tip into what is shown, from the choice of form to the
 * explanation of errors. The English translator is passed in, so the expected values are the
 * finished sentences.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../test/support/english.ts';
import type { TipErrorInfo } from '../../../common/records/tip.ts';
import { readTip } from './read-tip.ts';

/**
 * The content is a fixed 'failed', so any other wording in a result comes from the error or a
 * translation.
 */
const readError = (error: TipErrorInfo) => readTip({ type: 'error', content: 'failed', error }, t);

test('a tip takes the first form that fits', () => {
  const noise = 'Under-development features enabled: default_mode_request_user_input. C:\\managed-codex\\accounts\\a';
  // The first row expects undefined, a warning that is not shown at all. The last holds i18next's
  // own placeholder syntax, which must come through unexpanded.
  for (const [tip, expected] of [
    [{ type: 'warning', content: noise }, undefined],
    [
      { type: 'warning', content: '42' },
      { form: 'json', body: '42' },
    ],
    [
      { type: 'info', content: '{}' },
      { form: 'info', body: '{}' },
    ],
    [
      { type: 'warning', content: 'model_unavailable' },
      { form: 'plain', body: 'model_unavailable' },
    ],
    [
      { type: 'info', content: '', code: 'ACP_EMPTY_TURN' },
      { form: 'info', body: 'This request produced no visible reply.' },
    ],
    [
      { type: 'error', content: '{{a}} $t(common.copy)', code: 'NEW' },
      { form: 'plain', body: '{{a}} $t(common.copy)' },
    ],
  ] as const) {
    assert.deepEqual(readTip(tip, t), expected);
  }
});

test('a failure of the account is recognised anywhere in the error', () => {
  for (const [code, offersCredits] of [
    ['credits_or_model_unavailable', true],
    ['task_budget_exhausted', false],
  ] as const) {
    // The message is empty and the code sits inside a longer detail, so it has to be searched for
    // there. The comparison is partial and ignores other fields.
    assert.partialDeepStrictEqual(readError({ message: '', detail: `402 ${code}` }), { code, offersCredits });
  }
});

test('a known error is explained, and an unknown one keeps its own words', () => {
  const known = readError({ message: 'x', code: 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE', workspacePath: '/gone' });
  assert.match(known?.body ?? '', /\/gone/);
  // The unknown code does not replace the message but appears in the technical part, and the
  // resolution kind supplies the suggestion.
  assert.partialDeepStrictEqual(readError({ message: 'It broke', code: 'NEW', resolution: { kind: 'retry' } }), {
    title: 'The agent could not reply',
    body: 'It broke',
    suggestion: 'Suggestion: Retry later, or send this message again.',
    technical: 'Error code: NEW\nIt broke',
  });
});
