/*
 * These tests run the prompt optimiser and the reasoning relay against a local HTTP server that
 * plays the provider and records what reaches it. The tests share one helper, which starts that
 * server and builds a matching provider record, so a test can compare both the returned answer and
 * the request that was really sent. Servers and folders are bound with `using`, so they are
 * released at the end of their test even when an assertion throws.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import sharp from 'sharp';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { optimizeMediaPrompt } from './optimize.ts';
import { createReasoningRelay } from './reasoning-relay.ts';

async function startProvider(status = 200, content = ' A fine cat ', finish_reason = 'stop') {
  const requests: { key?: string; body: unknown }[] = [];
  const server = await startServer(async (request, response) => {
    // The request is recorded before the reply goes out, so a test that has awaited its call can
    // read the entry at once.
    requests.push({ key: request.headers.authorization, body: await json(request) });
    const choices = [{ message: { role: 'assistant', content }, finish_reason }];
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ choices }));
  });
  const base_url = `http://127.0.0.1:${server.port}/v1`;
  // The first model is not a text model, so an answer from gpt-5.2 shows that the optimiser passes
  // over it.
  const models = ['flux-pro', 'gpt-5.2'];
  const provider: ModelProvider = {
    id: 'p',
    platform: 'custom',
    name: 'P',
    base_url,
    api_key: 'sk-real',
    models,
    enabled: true,
  };
  // Spreading copies symbol keys too, which is how the result keeps the disposer that `using`
  // needs.
  return { ...server, provider, requests };
}

const REQUEST = { kind: 'image', prompt: 'A cat', language: 'de-DE' } as const;

test('the optimiser asks the first usable text model, in the given language and with the rules of skills', async () => {
  using stub = await startProvider();
  // Both stand ahead of the good provider and list only the model 'other', so the model named in
  // the answer tells whether one of them was asked.
  const unusable = [{ enabled: false }, { api_key: '' }].map((fault) => ({
    ...stub.provider,
    models: ['other'],
    ...fault,
  }));
  const answer = await optimizeMediaPrompt(REQUEST, [...unusable, stub.provider], 'Skill: ink');
  assert.deepEqual(answer, { prompt: 'A fine cat', model: 'gpt-5.2', referencesUsed: 0, referencesIgnored: 0 });
  // The pattern also fixes the order: language, then skill text, then prompt. Serialised JSON
  // holds no raw line breaks, so the dots can span the whole text.
  assert.match(JSON.stringify(stub.requests), /de-DE.*Skill: ink.*A cat/);
  await assert.rejects(optimizeMediaPrompt(REQUEST, unusable, ''), { message: 'PROMPT_NO_MODEL' });
  await assert.rejects(optimizeMediaPrompt({ ...REQUEST, files: ['/no/such.png'] }, [stub.provider], ''), {
    message: 'PROMPT_REFERENCE',
  });
});

test('the optimiser shows a reference picture to the models that see, small and upright', async () => {
  using folder = createTemporaryFolder();
  using stub = await startProvider();
  const photo = join(folder.path, 'photo.jpg');
  // Orientation 6 means a quarter turn: the stored 3000 x 1500 pixels are seen as 1500 x 3000.
  // Scaled to a longest side of 1000, that gives the 500 x 1000 expected below; without the turn
  // it would be 1000 x 500.
  const held = sharp({ create: { width: 3_000, height: 1_500, channels: 3, background: 'red' } });
  await held.withMetadata({ orientation: 6 }).toFile(photo);
  for (const [model, isSeeing] of [
    ['gpt-5.2', true],
    ['gpt-4.1-mini', true],
    ['claude-sonnet-4-5', true],
    ['claude-2.1', false],
    ['deepseek-chat', false],
  ] as const) {
    const provider = { ...stub.provider, models: [model] };
    const { referencesUsed } = await optimizeMediaPrompt({ ...REQUEST, files: [photo] }, [provider], '');
    // The server is shared by all rounds of the loop, so only the latest request belongs to this
    // model. Without a picture in it, width and height stay undefined.
    const [, data] = /data:image\/jpeg;base64,([\w+/=]+)/.exec(JSON.stringify(stub.requests.at(-1))) ?? [];
    const { width, height } = data ? await sharp(Buffer.from(data, 'base64')).metadata() : {};
    assert.deepEqual([referencesUsed, width, height], isSeeing ? [1, 500, 1_000] : [0, undefined, undefined], model);
  }
});

// After the expected message come the arguments of the provider helper. The second case has status
// 200, but its finish reason 'length' marks a text that was cut short, which must not pass as a
// prompt.
for (const [message, ...answer] of [
  ['PROMPT_HTTP_429', 429, '', 'stop'],
  ['PROMPT_RESPONSE', 200, 'A fine', 'length'],
] as const) {
  test(`the optimiser fails with ${message}`, async () => {
    using stub = await startProvider(answer[0], answer[1], answer[2]);
    await assert.rejects(optimizeMediaPrompt(REQUEST, [stub.provider], ''), { message });
  });
}

test('the relay adds the effort for the holder of its token, who never gets the key', async (t) => {
  using folder = createTemporaryFolder();
  using stub = await startProvider();
  const relay = await createReasoningRelay(folder.path, async () => [stub.provider]);
  t.after(relay.stop);
  // The selection carries a masked key and another base URL. Requests can reach the test server
  // with the real key only if the relay takes both from the provider list.
  const selection = { ...stub.provider, base_url: 'http://127.0.0.1:9', api_key: '****', use_model: 'gpt-5.2' };
  const { base_url, api_key } = await relay.set(selection, 'high');
  const post = (path: string, key: string) =>
    fetch(base_url + path, { method: 'POST', headers: { authorization: `Bearer ${key}` }, body: '{"model":"dearer"}' });

  assert.equal((await post('/chat/completions', 'guess')).status, 401);
  assert.equal((await post('/files', api_key)).status, 404);
  assert.match(await (await post('/chat/completions', api_key)).text(), /A fine cat/);
  await post('/responses', api_key);
  // Just two entries: the calls with the wrong token and the unknown path never got through. The
  // model 'dearer' was replaced by the selected one, and the effort takes a different shape on
  // each path.
  assert.deepEqual(stub.requests, [
    { key: 'Bearer sk-real', body: { model: 'gpt-5.2', reasoning_effort: 'high' } },
    { key: 'Bearer sk-real', body: { model: 'gpt-5.2', reasoning: { effort: 'high' } } },
  ]);
  // The token may not stand in the stored file as plain text.
  assert.ok(!readFileSync(join(folder.path, 'reasoning.enc.json'), 'utf8').includes(api_key));
});
