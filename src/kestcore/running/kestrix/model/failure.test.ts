import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APICallError } from 'ai';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { toModelError } from './failure.ts';

test('an answer that was stopped for its length is not called a broken connection', async () => {
  const response = await limitAnswers(10, async () => new Response('An answer without end'))('http://provider');
  const cause: unknown = await response.text().catch((error: unknown) => error);
  const message = 'Failed to process successful response';
  const thrown = new APICallError({ message, url: response.url, requestBodyValues: {}, statusCode: 200, cause });
  for (const error of [thrown, cause]) {
    assert.equal(toModelError(error, []).failure.code, 'USER_LLM_PROVIDER_ENDLESS_RESPONSE');
  }
});
