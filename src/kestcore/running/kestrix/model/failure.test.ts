import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APICallError, TypeValidationError } from 'ai';
import { limitAnswers } from '../../../../common/limited-fetch.ts';
import { toModelError } from './failure.ts';

function refuse(statusCode: number, responseBody: string) {
  const error = new APICallError({ message: 'Refused', url: '', requestBodyValues: {}, statusCode, responseBody });
  return toModelError(error, []);
}

test('each provider is understood in its own words, and a limit of the model is told from one of the account', () => {
  for (const [cause, refusals] of Object.entries({
    CONTEXT_TOO_LARGE: [
      // Collected by the library of the agent Pi (@mariozechner/pi-ai, utils/overflow).
      ['Anthropic', 400, 'prompt is too long: 213462 tokens > 200000 maximum'],
      ['OpenAI', 400, 'Your input exceeds the context window of this model'],
      ['Google', 400, 'The input token count (1196265) exceeds the maximum number of tokens allowed (1048575)'],
      ['xAI', 400, "This model's maximum prompt length is 131072 but the request contains 537812 tokens"],
      ['Groq, Cerebras', 400, 'Please reduce the length of the messages or completion'],
      ['OpenRouter, vLLM', 400, "This endpoint's maximum context length is 4096 tokens. However, you requested 5000"],
      ['llama.cpp', 400, 'the request exceeds the available context size, try increasing it'],
      ['LM Studio', 400, 'The number of tokens to keep from the initial prompt is greater than the context length'],
      ['Copilot', 400, 'prompt token count of 130000 exceeds the limit of 128000'],
      ['MiniMax', 400, 'invalid params, context window exceeds limit'],
      ['Kimi', 400, 'Invalid request: Your request exceeded model token limit: 262144 (requested: 291351)'],
      ['Mistral', 400, 'Prompt contains 140000 tokens, too large for model with 131072 maximum context length'],
      ['Bedrock', 400, 'Input is too long for requested model.'],
      ['Ollama', 400, 'prompt too long; exceeded max context length by 10 tokens'],
      // From the services' documentation and their users' reports, as all that follows.
      ['Claude 3', 400, 'input length and `max_tokens` exceed context limit: 190000 + 21333 > 200000'],
      ['GPT-5 over chat completions', 400, 'Input tokens exceed the configured limit of 272000 tokens'],
      ['OpenAI, new accounts', 429, 'Request too large for gpt-4o on tokens per min (TPM): Limit 30000'],
      ['GitHub Models', 413, 'Request body too large for gpt-4o model. Max size: 8000 tokens.'],
      ['GLM', 400, 'Prompt exceeds max length'],
      ['Qwen', 400, 'Range of input length should be [1, 129024]'],
      ['Doubao', 400, 'Total tokens of image and text exceed max message tokens'],
      ['Cohere', 400, 'too many tokens: total number of tokens in the prompt cannot exceed 4081'],
      ['Text Generation Inference', 422, '`inputs` tokens + `max_new_tokens` must be <= 4096. Given: 5000'],
    ],
    RATE_LIMITED: [
      ['OpenAI', 429, 'Rate limit reached for gpt-4o on tokens per min (TPM): Limit 30000, Used 29000, Requested 5000'],
      ['Cerebras', 429, 'Tokens per minute limit exceeded - too many tokens processed.'],
      ['Bedrock', 429, 'Too many tokens, please wait before trying again.'],
      ['Anthropic', 429, 'This request would exceed the rate limit for your organization of 30,000 input tokens'],
      ['Anthropic, earlier', 429, 'Number of request tokens has exceeded your per-minute rate limit'],
    ],
    BILLING_REQUIRED: [['OpenRouter', 402, 'Prompt tokens limit exceeded: 19532 > 13055']],
    UNSUPPORTED_MODEL: [['Ollama', 500, 'model requires more system memory (9.1 GiB) than is available (4.2 GiB)']],
    INVALID_REQUEST: [
      ['llama.cpp', 500, 'After the optional system message, conversation roles must alternate user/assistant'],
    ],
    PERMISSION_DENIED: [['any provider', 403, 'Forbidden']],
    // Else one would look for the fault in the account.
    NETWORK_ERROR: [['a company that blocks it', 403, '<!DOCTYPE html><title>Blocked by policy</title>']],
  } as const)) {
    for (const [source, status, words] of refusals) {
      assert.equal(refuse(status, words).failure.code, `USER_LLM_PROVIDER_${cause}`, source);
    }
  }
});

test("a provider's reason is found in whichever shape it comes", () => {
  for (const [source, answer] of [
    ['OpenAI, Anthropic', { type: 'error', error: { type: 'refused', message: 'The reason' } }],
    ['Google', [{ error: { code: 400, message: 'The reason', status: 'INVALID_ARGUMENT' } }]],
    ['Mistral, older vLLM', { object: 'error', message: 'The reason', type: 'refused', param: null, code: null }],
    [
      'Mistral, of a field',
      { object: 'error', message: { detail: [{ type: 'extra', loc: ['a'], msg: 'The reason' }] } },
    ],
    ['xAI, LM Studio', { code: 'Some error', error: 'The reason' }],
    ['FastAPI', { detail: 'The reason' }],
    ['DeepInfra', { detail: { error: 'The reason' } }],
    ['Fastify', { statusCode: 400, error: 'Bad Request', message: 'The reason' }],
    ['Portkey', { status: 'failure', message: 'The reason' }],
    ['Cloudflare', { success: false, errors: [{ code: 5006, message: 'The reason' }], messages: [] }],
    ['OpenRouter', { error: { message: 'Provider returned error', metadata: { raw: '{"error":"The reason"}' } } }],
    ['a plain text', 'The reason\n'],
    ['a web page', '<!DOCTYPE html><html><title>The reason</title><p>No'],
  ] as const) {
    const body = typeof answer === 'string' ? answer : JSON.stringify(answer);
    assert.equal(refuse(400, body).message, 'The reason', source);
  }
  const inStream = new TypeValidationError({ value: { error: 'The reason' }, cause: undefined });
  assert.equal(toModelError(inStream, []).message, 'The reason');
  assert.equal(refuse(400, '').message, 'Refused');
});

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
