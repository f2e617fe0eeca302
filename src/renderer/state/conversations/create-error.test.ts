import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import { i18n } from '../../base/language/i18n.ts';
import { formatConversationCreateError } from './create-error.ts';

const refusal = (body: object) => new BackendHttpError({ method: 'POST', path: '/', status: 400, body });
const PATH_REFUSAL = { code: 'WORKSPACE_TRAILING_WHITESPACE_UNSUPPORTED', error: 'Bad folder' };

test('a failed creation is explained by the most specific text there is', () => {
  for (const [error, expected] of [
    [refusal({ code: 'task_budget_exhausted', error: 'model_unavailable' }), /no active task budget/],
    [new Error('Managed Codex bundle lacks responses'), /cannot use this model/],
    [new Error('Managed Codex bundle is missing'), /runtime is unavailable/],
    [refusal(PATH_REFUSAL), /^Bad folder$/],
    [
      new Error(`400: ${JSON.stringify({ ...PATH_REFUSAL, details: { workspace_path: '/a ' } })}`),
      /path "\/a " exists/,
    ],
    [refusal({ code: 'TEAM_ASSISTANT_FIELD_UNSUPPORTED' }), /instead of backend/],
    ['', /^Failed to create conversation$/],
  ] as const) {
    assert.match(formatConversationCreateError(error, i18n.t), expected);
  }
});
