/*
 * Checks that the backward search for a retry notice passes over a tool call, yet stops at a
 * reply, a question or a retryable error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { question, reply, row, toolCall } from '../../../../../test/support/chat-rows.ts';
import { findRetryAttempts } from './retry-notice.ts';

// The row holds the count as a number, but it comes back as text.
test('the notice of retries lasts until an answer, a question or an error follows', () => {
  const retrying = row('r', 'tips', { type: 'warning', content: '', code: 'CODEX_RETRYING', params: { attempts: 3 } });
  const failed = row('f', 'tips', { type: 'error', content: '', error: { message: '', retryable: true } });
  assert.equal(findRetryAttempts([reply('a'), retrying, toolCall('x')]), '3');
  for (const later of [reply('a'), question('q'), failed])
    assert.equal(findRetryAttempts([retrying, later]), undefined);
});
