import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { configureModel, removeModel } from './model-changes.ts';
import {
  EMPTY_PROVIDER_FORM,
  findFormErrors,
  type ProviderForm,
  toProviderChanges,
  toProviderDraft,
  toProviderForm,
} from './provider-form.ts';

const LOCAL = 'http://localhost:11434/v1';
const saved: ModelProvider = {
  id: 'p',
  platform: 'new-api',
  name: 'Gateway',
  base_url: LOCAL,
  api_key: '••••1111\n••••2222',
  enabled: true,
  models: ['a', 'b'],
  model_enabled: { a: false, b: false },
  model_health: { a: { status: 'healthy' }, b: { status: 'unhealthy' } },
  model_protocols: { a: 'anthropic', b: 'gemini' },
};

const cases: [string, Partial<ProviderForm>, string[]][] = [
  ['a maker needs only a key', { api_key: 'k' }, []],
  ['blanks are no key and no model', { api_key: ' \n', models: [' '] }, ['api_key', 'models']],
  ['a local server needs no key', { platform: 'custom', base_url: LOCAL }, []],
  ['an unknown platform counts as custom', { platform: 'former', base_url: LOCAL }, []],
  ['a gateway needs an address and a key', { platform: 'new-api' }, ['base_url', 'api_key']],
  ['an address without its scheme is refused', { platform: 'custom', base_url: 'localhost:11434' }, ['base_url']],
];
for (const [name, fields, wrongFields] of cases) {
  test(name, () => {
    assert.deepEqual(Object.keys(findFormErrors({ ...EMPTY_PROVIDER_FORM, models: ['m'], ...fields })), wrongFields);
  });
}

test('what was pasted is tidied, and a provider without a name is called after its server or its maker', () => {
  const form = { ...EMPTY_PROVIDER_FORM, api_key: ' k1, k2 k\u200b3\n', models: ['m', ' m', ''] };
  assert.partialDeepStrictEqual(toProviderDraft(form), { name: 'OpenAI', api_key: 'k1\nk2\nk3' });
  assert.deepEqual(toProviderDraft(form).models, ['m']);
  assert.equal(toProviderDraft({ ...form, base_url: ` ${LOCAL}` }).name, 'localhost:11434');
});

test('health outlives a new name, but not a new key or address', () => {
  const healthAfter = (fields: Partial<ProviderForm>) =>
    toProviderChanges({ ...toProviderForm(saved), ...fields }, saved, saved).model_health;
  assert.deepEqual(healthAfter({ name: 'Other' }), saved.model_health);
  assert.deepEqual(healthAfter({ api_key: 'new' }), {});
  assert.deepEqual(healthAfter({ base_url: 'http://localhost:1/v1' }), {});
});

test('what another window has changed since the dialog opened stays', () => {
  const since = { ...saved, api_key: '••••3333', name: 'Theirs', models: ['b', 'c'] };
  const form = { ...toProviderForm(saved), models: ['a', 'b', 'd'] };
  const changes = toProviderChanges(form, saved, since);
  assert.deepEqual(changes.models, ['b', 'c', 'd']);
  assert.deepEqual([changes.api_key, changes.name, changes.base_url], [undefined, undefined, undefined]);
});

test('a removed model leaves nothing behind, and the others keep their settings', () => {
  assert.deepEqual(removeModel(saved, 'a'), {
    models: ['b'],
    model_enabled: { b: false },
    model_health: { b: { status: 'unhealthy' } },
    model_protocols: { b: 'gemini' },
    model_settings: {},
  });
});

test('"automatic" removes the entry of that model only', () => {
  assert.deepEqual(configureModel(saved, 'a', { protocol: 'auto', imageInput: 'off', apiMode: 'auto' }), {
    model_protocols: { b: 'gemini' },
    model_settings: { a: { image_input: 'off' } },
  });
});
