import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../test/support/english.ts';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import type { TipErrorInfo } from '../../../common/records/tip.ts';
import { buildSendErrorDetail } from './verdict.ts';
import { ADMISSION_REFUSED, describeSendFailure, formatConversationCreateError } from './word.ts';

const ACP = { type: 'acp', backend: 'gemini' } as const;

function refusal(status: number, code: string, error = 'No', details?: object) {
  return new BackendHttpError({ method: 'POST', path: '/messages', status, body: { code, error, details } });
}

const VERDICTS: [error: unknown, expected: Partial<TipErrorInfo>][] = [
  [
    refusal(400, 'WORKSPACE_PATH_UNAVAILABLE', 'acp protocol not connected', { workspace_path: '/w' }),
    { code: 'WORKSPACE_PATH_UNAVAILABLE', workspacePath: '/w', retryable: false },
  ],
  [refusal(502, 'MCP_TCP_READ_FAILED'), { code: 'MCP_TCP_READ_FAILED', ownership: 'kestui', retryable: true }],
  [refusal(400, 'TEAM_ASSISTANT_NOT_FOUND'), { code: 'TEAM_ASSISTANT_NOT_FOUND', retryable: false }],
  [
    refusal(502, 'BAD_GATEWAY', 'ACP protocol is not connected'),
    { code: 'USER_AGENT_DISCONNECTED', resolution: { kind: 'reconnect_agent', target: 'agent_settings' } },
  ],
  [refusal(502, 'BAD_GATEWAY'), { code: 'UNKNOWN_UPSTREAM_ERROR', ownership: 'unknown_upstream' }],
  [refusal(507, 'DISK_FULL'), { code: 'KESTUI_DISK_FULL', retryable: true }],
  [refusal(409, 'CONFLICT', 'already running'), { resolution: { kind: 'wait_for_current_response' } }],
  [refusal(409, 'CONFLICT', 'runtime is shutting down'), { code: 'KESTUI_CONVERSATION_BUSY', resolution: undefined }],
  ['', { code: 'KESTUI_INTERNAL_ERROR', rawError: undefined }],
];

test('a failed send is laid at the right door', () => {
  for (const [error, expected] of VERDICTS)
    assert.partialDeepStrictEqual(buildSendErrorDetail(error, 'text'), expected);
});

test('the raw error is redacted before it is cut', () => {
  const error = new Error(`${'x '.repeat(245)}sk-${'a'.repeat(100)} ${'y'.repeat(100)}`);
  error.stack = 's'.repeat(1000);
  const { rawError } = buildSendErrorDetail(error, 'text');
  assert.equal(rawError?.message, `${'x '.repeat(245)}[REDACTED…`);
  assert.equal(rawError?.stack, error.stack);
});

test('no key reaches the chat, while a path does', () => {
  const error = refusal(500, 'INTERNAL_ERROR', 'Key sk-0123456789 in /home/ada/.env');
  for (const type of ['acp', 'kestrix'] as const) {
    const shown = JSON.stringify(describeSendFailure(error, { ...ACP, type }, t));
    assert.ok(shown.includes('Key [REDACTED_KEY] in /home/ada/.env') && !shown.includes('0123456789'), shown);
  }
});

test('an archived conversation and too few credits get a long toast, and a failed sign-in a row with advice', () => {
  assert.deepEqual(describeSendFailure(refusal(409, 'CONVERSATION_ARCHIVED', 'Archived'), ACP, t), {
    kind: 'toast',
    text: 'This is archived. To go on, restore it in Settings, under Archived conversations.',
    duration: 6,
  });
  const refused = Object.assign(new Error('This call needs about 1 credits'), { code: ADMISSION_REFUSED });
  assert.equal(describeSendFailure(refused, ACP, t).kind, 'toast');
  const advice = 'Please check your local CLI tool authentication status';
  assert.deepEqual(describeSendFailure(refusal(502, 'BAD_GATEWAY', '[ACP-AUTH-1] Expired'), ACP, t), {
    kind: 'row',
    tip: { type: 'error', content: `gemini authentication failed:\n\n[ACP-AUTH-1] Expired\n\n${advice}` },
  });
});

test('a message that reached nobody gets a toast in the language of the person', () => {
  const answers = ['', { error: 'BACKEND_UNREACHABLE' }];
  const ofProxies = answers.map((body) => new BackendHttpError({ method: 'POST', path: '/', status: 502, body }));
  for (const type of ['acp', 'kestrix'] as const) {
    for (const error of [new TypeError('Failed to fetch'), ...ofProxies]) {
      const notice = describeSendFailure(error, { ...ACP, type }, t);
      assert.partialDeepStrictEqual(notice, { kind: 'toast', text: t('login.errors.networkError') });
    }
    const refused = describeSendFailure(refusal(401, 'UNAUTHORIZED'), { ...ACP, type }, t);
    assert.deepEqual(refused, { kind: 'toast', text: 'Your session expired. Please sign in again.' });
  }
});

const PATH_REFUSAL = { code: 'WORKSPACE_TRAILING_WHITESPACE_UNSUPPORTED', error: 'Bad folder' };

test('a failed creation is explained by the most specific text there is', () => {
  for (const [error, expected] of [
    [refusal(400, 'task_budget_exhausted', 'model_unavailable'), /no active task budget/],
    [new Error('Managed Codex bundle lacks responses'), /cannot use this model/],
    [new Error('Managed Codex bundle is missing'), /runtime is unavailable/],
    [refusal(400, PATH_REFUSAL.code, PATH_REFUSAL.error), /^Bad folder$/],
    [
      new Error(`400: ${JSON.stringify({ ...PATH_REFUSAL, details: { workspace_path: '/a ' } })}`),
      /path "\/a " exists/,
    ],
    [refusal(400, 'TEAM_ASSISTANT_FIELD_UNSUPPORTED', ''), /instead of backend/],
    ['', /^Failed to create conversation$/],
  ] as const) {
    assert.match(formatConversationCreateError(error, t), expected);
  }
  const gone = refusal(404, 'TEAM_ASSISTANT_NOT_FOUND', '', { assistant_id: 'a-1' });
  assert.match(
    formatConversationCreateError(gone, t, [{ id: 'a-1', name: 'Writer' }]),
    /^Assistant Writer is no longer/,
  );
});
