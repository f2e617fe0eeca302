/*
 * Checks that a remembered provider is used only together with the model it was remembered for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rememberChoices, resolveDefaults } from './defaults.ts';
import { BLANK_DEFINITION } from './definition.ts';

test('a model that two providers offer is remembered with the one that was used', () => {
  const last = rememberChoices({}, { model: 'small', provider_id: 'private' });
  const fixed = {
    ...BLANK_DEFINITION,
    defaults: { ...BLANK_DEFINITION.defaults, model: { mode: 'fixed', value: 'small' } },
  } as const;
  // Each row holds a definition, preferences, the wished model and the expected provider. Wishing
  // `large` finds no provider, since `small` was remembered. Using only a permission keeps
  // `private`, but using `small` without naming a provider clears it.
  for (const [definition, preferences, wish, expected] of [
    [BLANK_DEFINITION, last, undefined, 'private'],
    [BLANK_DEFINITION, last, 'small', 'private'],
    [BLANK_DEFINITION, last, 'large', undefined],
    [BLANK_DEFINITION, rememberChoices(last, { permission: 'plan' }), undefined, 'private'],
    [BLANK_DEFINITION, rememberChoices(last, { model: 'small' }), undefined, undefined],
    [fixed, last, undefined, undefined],
  ] as const) {
    assert.equal(resolveDefaults(definition, preferences, { model: wish }).provider_id, expected);
  }
});
