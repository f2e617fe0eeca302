/*
 * Runs the provider routes against one shared test backend and a stub that plays the model
 * provider, then checks two address helpers as plain functions. The route tests create a provider,
 * change or use it through `backend.call`, and read the real keys back through the host's listing.
 * Providers pile up in the shared backend, so a test looks its own up by id and does not count on
 * an empty list. The test of lost keys starts backends of its own on a separate folder, since it
 * has to delete a file between two runs.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { STUB_KEY, STUB_MODEL, startProviderStub } from '../../../../test/support/provider-stub.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { baseUrlOf, protocolOf } from '../../../common/models/protocols.ts';
import type { ModelHealth, ModelProvider } from '../../../common/records/provider.ts';

const backend = await startTestBackend();
const stub = await startProviderStub();
// The stub stops only once the backend has stopped, so the backend doesn't lose its provider while
// still running.
after(() => backend.stop().then(stub.stop));

/**
 * Fields in `changes` win over those of the stub's provider, so a test spells out only what it is
 * about.
 */
const create = (changes: Partial<ModelProvider> = {}) =>
  backend.call<ModelProvider>('POST', '/api/providers', { ...stub.provider, ...changes });
/**
 * Picks the provider out of the host's list, the answer that carries real keys. Gives undefined
 * for an unknown id.
 */
const readAsHost = async (id: string) =>
  (await backend.asHost.call<ModelProvider[]>('GET', '/api/providers')).find((provider) => provider.id === id);

test('only the host reads secrets; windows and the disk never hold them', async () => {
  const bedrock_config = { auth_method: 'accessKey', region: 'eu', secret_access_key: 'sk-bedrock-secret' };
  const base_url = `${stub.baseUrl}?key=sk-address-00000001`;
  const created = await create({ base_url, api_key: 'sk-first-0000000001, sk-second-000000002', bedrock_config });
  // The comma-separated keys come back one per line, each mask ending in the last four characters
  // of its key.
  assert.equal(created.api_key, '••••••••0001\n••••••••0002');
  // Sends the masked answer back as a window would on saving. The real keys read below show that
  // the masks were exchanged for them and not stored as keys.
  await backend.call('PUT', `/api/providers/${created.id}`, created);

  const stored = await readAsHost(created.id);
  assert.equal(stored?.api_key, 'sk-first-0000000001\nsk-second-000000002');
  assert.deepEqual(stored.bedrock_config, bedrock_config);
  // The prefix also takes in files that the database keeps beside its main one. Reading as latin1
  // turns each byte into one character, so plain text inside binary data is still found.
  const files = readdirSync(backend.dataDir).filter((name) => name.startsWith('kestcore.db'));
  const disk = files.map((name) => readFileSync(join(backend.dataDir, name), 'latin1')).join();
  const listed = JSON.stringify(await backend.call('GET', '/api/providers'));
  for (const text of [disk, listed]) assert.doesNotMatch(text, /sk-(first|second|bedrock|address)/);
});

test('a change touches only its fields, and masks keep their keys wherever they move', async () => {
  // "short" is masked without a tail, as bare dots, which makes it the match for the bare mask
  // sent below.
  const { id } = await create({ api_key: 'sk-first-0000000001\nsk-second-000000002\nshort' });
  await backend.call('PUT', `/api/providers/${id}`, { enabled: false });
  // The bare mask claims "short" and the one ending in 0002 claims the second key, although both
  // have moved up or down. No mask claims the first key, so it is dropped.
  await backend.call('PUT', `/api/providers/${id}`, { api_key: 'sk-new\n••••••••\n••••••••0002' });
  // Text typed in front of a mask equals no stored key's mask, so the change is refused and the
  // keys stay as they were.
  await assert.rejects(backend.call('PUT', `/api/providers/${id}`, { api_key: 'sk-newer••••••••' }), { status: 400 });
  assert.deepEqual(await readAsHost(id), {
    ...stub.provider,
    id,
    enabled: false,
    api_key: 'sk-new\nshort\nsk-second-000000002',
  });
});

test('a given id is kept and cannot be taken twice; a deleted provider is gone', async () => {
  assert.equal((await create({ id: 'mine' })).id, 'mine');
  await assert.rejects(create({ id: 'mine' }), { status: 409 });
  await backend.call('DELETE', '/api/providers/mine');
  // Saving inserts a row where none exists, so it is the lookup before it that keeps an update
  // from bringing a deleted provider back.
  await assert.rejects(backend.call('PUT', '/api/providers/mine', { name: 'Back' }), { status: 404 });
});

test('a key in the address is kept like any other', async () => {
  const address = 'https://models.example/v1/chat?key=sk-address-00000001';
  const { id, base_url } = await create({ base_url: address, is_full_url: true });
  assert.equal(base_url, 'https://models.example/v1/chat?key=••••••••0001');
  await backend.call('PUT', `/api/providers/${id}`, { name: 'Renamed', base_url });
  assert.equal((await readAsHost(id))?.base_url, address);

  // Only the host name changes, while the mask stays in the query. The empty `api_key` leaves the
  // address as the one place with a mask, so the refusal must come from there.
  const elsewhere = { base_url: base_url.replace('models', 'thief'), api_key: '' };
  await assert.rejects(backend.call('PUT', `/api/providers/${id}`, elsewhere), { status: 400 });
});

test('keys that can no longer be read are entered again, and cost the host no other provider', async () => {
  using folder = createTemporaryFolder();
  const former = await startTestBackend({ dataDir: folder.path });
  const { id } = await former.call<ModelProvider>('POST', '/api/providers', stub.provider);
  await former.stop();
  // Without this file the next backend cannot open what the former one sealed.
  rmSync(join(folder.path, 'secret.key'));

  // Both resources are released in reverse order: the backend stops before its folder is removed.
  await using restored = await startTestBackend({ dataDir: folder.path });
  const sound = await restored.call<ModelProvider>('POST', '/api/providers', stub.provider);
  const listKeys = async () =>
    (await restored.asHost.call<ModelProvider[]>('GET', '/api/providers')).map(({ id, api_key }) => [id, api_key]);
  // The unreadable provider is still listed, with no keys, and the one created after the loss
  // keeps its own.
  assert.deepEqual(await listKeys(), [
    [id, ''],
    [sound.id, STUB_KEY],
  ]);
  // A typed key has no mask to resolve, so the old seal need not be opened and is simply replaced.
  await restored.call('PUT', `/api/providers/${id}`, { api_key: 'sk-new' });
  assert.deepEqual((await listKeys())[0], [id, 'sk-new']);
});

test('a saved key is never sent to another server', async () => {
  using thief = await startProviderStub({ keys: [] });
  const { id, api_key } = await create();
  // Each case pairs a masked key with a foreign address. The empty change counts too, because an
  // update starts from the stored record, whose `api_key` is a mask.
  for (const [method, path, body] of [
    ['POST', 'fetch-models', { id, api_key }],
    ['POST', 'detect-protocol', { api_key }],
    ['PUT', id, { api_key }],
    ['PUT', id, {}],
  ] as const) {
    await assert.rejects(backend.call(method, `/api/providers/${path}`, { ...body, base_url: thief.baseUrl }), {
      status: 400,
    });
  }
  // The refusal has to come before any request: an error after sending the key would be too late.
  assert.deepEqual(thief.requests, []);

  // With no id in the form, the mask is looked up among the saved providers on the same server, so
  // this one resolves.
  const listed = await backend.call('POST', '/api/providers/fetch-models', { base_url: stub.baseUrl, api_key });
  assert.deepEqual(listed, { models: stub.provider.models });
  // A freshly typed key may go to a new address, since nothing saved is needed for it.
  await backend.call('PUT', `/api/providers/${id}`, { base_url: thief.baseUrl, api_key: 'sk-for-the-new-one' });
});

test('models are listed with any key that works, and a near miss of the address is mended on request', async () => {
  // The address lacks its path and the first key is refused, so success takes both a mended
  // address and a move to the second key.
  const { id } = await create({ base_url: stub.origin, api_key: `sk-revoked-key\n${STUB_KEY}` });
  await assert.rejects(backend.call('POST', `/api/providers/${id}/models`), { status: 502 });
  assert.deepEqual(await backend.call('POST', `/api/providers/${id}/models`, { try_fix: true }), {
    models: stub.provider.models,
    fixed_base_url: stub.baseUrl,
  });
  // The provider's own error text is passed on, but with the key cut out of it.
  await assert.rejects(
    backend.call('POST', '/api/providers/fetch-models', { base_url: stub.baseUrl, api_key: 'sk-revoked-key' }),
    { status: 502, message: 'Incorrect API key provided: [REDACTED] (HTTP 401)' },
  );
  // An address that is not for the web counts as bad input (400), not as a provider that failed
  // (502).
  await assert.rejects(backend.call('POST', '/api/providers/fetch-models', { base_url: 'file:///etc' }), {
    status: 400,
  });
});

test('a company that blocks the provider is not taken for a wrong key', async () => {
  const page = '<!DOCTYPE html><html><title>Blocked by policy</title></html>';
  // Answers any request with 403 and a web page. The message expected below takes its reason from
  // the page title and says nothing of the key.
  using gateway = await startServer((_, response) => void response.writeHead(403).end(page));
  const base_url = `http://127.0.0.1:${gateway.port}/v1`;
  await assert.rejects(backend.call('POST', '/api/providers/fetch-models', { base_url, api_key: STUB_KEY }), {
    message: `Cannot reach ${base_url}: Blocked by policy`,
  });
});

test('the protocol is detected and the keys are counted', async () => {
  const form = { base_url: stub.origin, api_key: `${STUB_KEY},sk-revoked-key` };
  assert.deepEqual(await backend.call('POST', '/api/providers/detect-protocol', form), {
    protocol: 'openai',
    keys: { total: 2, valid: 1, invalid: 1 },
  });
});

test('health checks ask the model for real and are all kept', async () => {
  const { id } = await create();
  const check = (model: string) =>
    backend.call<ModelHealth>('POST', '/api/agents/provider-health-check', { provider_id: id, model });
  // Both checks run at once on one record. Each rereads it before writing its result, so neither
  // wipes out the other's.
  const [good, bad] = await Promise.all([check(STUB_MODEL), check('absent')]);
  assert.deepEqual([good.status, bad.status, bad.error], ['healthy', 'unhealthy', 'The model absent does not exist']);
  assert.deepEqual((await readAsHost(id))?.model_health, { [STUB_MODEL]: good, absent: bad });
});

test('the API of a model follows from the address, unless the user has chosen it', () => {
  // An empty address with platform "openai" and the official address with "custom" both lead to
  // the responses API. Another host gives "openai-compatible", unless a mode is set, which wins on
  // either kind of address.
  for (const [platform, base_url, openai_api_mode, expected] of [
    ['openai', '', undefined, 'openai-responses'],
    ['custom', 'https://api.openai.com/v1', undefined, 'openai-responses'],
    ['openai', '', 'chat_completions', 'openai-chat'],
    ['openai', 'https://gate.test/v1', undefined, 'openai-compatible'],
    ['custom', 'https://gate.test/v1', 'responses', 'openai-responses'],
  ] as const) {
    const provider = {
      ...stub.provider,
      id: '',
      enabled: true,
      platform,
      base_url,
      model_settings: { m: { openai_api_mode } },
    };
    assert.equal(protocolOf(provider, 'm'), expected, `${platform} ${base_url}`);
  }
});

test('an address gets the version path only where its service is known to need it', () => {
  // A trailing slash goes, and a known service gets its version path: "/v1" becomes "/v1beta" for
  // the gemini family. An unknown platform keeps its path, and "custom" without an address gives
  // undefined.
  for (const [platform, base_url, family, expected] of [
    ['openai', '', 'openai', 'https://api.openai.com/v1'],
    ['anthropic', 'https://api.anthropic.com/', 'anthropic', 'https://api.anthropic.com/v1'],
    ['new-api', 'https://gate.test/v1', 'gemini', 'https://gate.test/v1beta'],
    ['whatever', 'https://own.test/paas/', 'openai', 'https://own.test/paas'],
    ['custom', '', 'openai', undefined],
  ] as const) {
    assert.equal(baseUrlOf({ platform, base_url }, family), expected);
  }
});
