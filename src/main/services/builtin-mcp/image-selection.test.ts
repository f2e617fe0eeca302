/*
 * Runs a table of stored selections through the resolver and compares each outcome as one short
 * text. The two providers share platform and model on purpose, so only an id or an address can
 * tell them apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { resolveImageGenerationMcpEnv } from './image-selection.ts';

const providers = ['a', 'b'].map((id): ModelProvider => {
  return {
    id,
    name: id,
    platform: 'custom',
    base_url: `https://${id}.example/v1`,
    api_key: id,
    models: ['m'],
    enabled: true,
  };
});
const formerEnv = { KESTUI_IMAGE_PROVIDER_ID: 'a', KESTUI_IMAGE_MODEL: 'm' };

// Each row is a selection, the expected text and, in some, the variables of a former choice. A
// success reads as its source and API key, and the key equals the provider's id. The address row
// expects "b" although the former variables name "a", which shows that the two are not mixed.
for (const [selection, expected, env] of [
  [undefined, 'missing-selection'],
  [{ id: 'a' }, 'missing-selection'],
  [{ id: 'gone', use_model: 'm' }, 'provider-not-found'],
  [{ id: 'a', use_model: 'x' }, 'model-not-found'],
  [{ platform: 'CUSTOM', use_model: 'm' }, 'ambiguous-provider'],
  [{ platform: 'gemini', use_model: 'm' }, 'no-provider-match'],
  [{ base_url: 'https://B.example/v1/', use_model: 'm' }, 'field-match b', formerEnv],
  [{ switch: true }, 'provider-id a', formerEnv],
] as const) {
  test(`the selection ${JSON.stringify(selection)} gives ${expected}`, () => {
    const result = resolveImageGenerationMcpEnv(selection, providers, env);
    assert.equal(result.ok ? `${result.source} ${result.env.KESTUI_IMAGE_API_KEY}` : result.reason, expected);
  });
}
