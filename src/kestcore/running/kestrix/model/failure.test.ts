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

test('a model that takes no pictures is told from a picture that it does not take', () => {
  for (const [message, isBlind] of [
    ['unknown variant `image_url`, expected `text`', true],
    ['No endpoints found that support image input', true],
    ['Invalid content type. image_url is only supported by certain models.', true],
    ['image input is not supported - hint: you may need to provide the mmproj', true],
    ["'mistral-large' is not a multimodal model", true],
    ['messages[1].content must be a string', true],
    ['Unsupported image format: image/tiff', false],
    ['At least one of the image dimensions exceeds 8000 pixels', false],
    ['messages.0: image exceeds 5 MB maximum', false],
    ['Could not process image', false],
    ['You uploaded an unsupported image. Please make sure your image is valid.', false],
  ] as const) {
    assert.equal(toModelError(new Error(message), []).isBlind, isBlind, message);
  }
});
