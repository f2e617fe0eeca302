import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sampleAssistant } from '../../../../../test/support/sample-assistant.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { buildModelInfoFromNames } from '../../../state/agents/agent-runtime-catalog.ts';
import { buildReasoningEffortOption } from '../../../state/models/reasoning-effort.ts';
import { pickAssistant } from './assistant-choice.ts';
import { type Offers, resolveAssistantDefaults, resolveChoices } from './resolve-choices.ts';

const choices = (...values: string[]) => values.map((value) => ({ value, label: value }));

function provider(id: string, ...models: string[]): ModelProvider {
  return { id, models, name: id, platform: 'custom', base_url: '', api_key: '', enabled: true };
}

const OFFERS: Offers = {
  providers: [provider('one', 'text-embedding-3', 'small'), provider('two', 'small', 'large')],
  modelInfo: buildModelInfoFromNames(['small', 'large']),
  modes: { currentMode: 'edit', options: choices('ask', 'edit', 'yolo') },
  thoughtLevel: { id: '', category: '', currentValue: 'medium', options: choices('low', 'medium', 'high') },
};

function summarize(...inputs: Parameters<typeof resolveChoices>): string {
  const { providerModel, agentModel, mode, thoughtLevel, mcpIds } = resolveChoices(...inputs);
  return `${providerModel?.id}/${providerModel?.use_model} ${agentModel} ${mode} ${thoughtLevel?.currentValue} [${mcpIds}]`;
}

test("a choice by hand wins over the assistant's default, and that over the agent's own", () => {
  const defaults = { modelId: 'large', permissionMode: 'yolo', thoughtLevel: 'high', mcpIds: ['files'] };
  const hand = {
    providerModel: { id: 'two', use_model: 'small' },
    agentModel: 'small',
    mode: 'ask',
    thoughtLevel: 'low',
    mcpIds: [],
  };
  assert.equal(summarize(OFFERS, { mcpIds: [] }, {}), 'one/small undefined edit medium []');
  assert.equal(summarize(OFFERS, defaults, {}), 'two/large large yolo high [files]');
  assert.equal(summarize(OFFERS, defaults, hand), 'two/small small ask low []');
  // Two providers offer this one, and the person pays the one that was chosen last.
  const lastUsed = { modelId: 'small', providerId: 'two', mcpIds: [] };
  assert.match(summarize(OFFERS, lastUsed, {}), /^two\/small /);
  assert.match(summarize(OFFERS, { ...lastUsed, providerId: 'gone' }, {}), /^one\/small /);
});

test('what is not on offer is not chosen, unless the agent has not yet said what it offers', () => {
  const defaults = { modelId: 'gone', permissionMode: 'gone', thoughtLevel: 'gone', mcpIds: [] };
  assert.equal(summarize(OFFERS, defaults, { mode: 'gone too' }), 'one/small undefined ask medium []');
  const renamed = { ...OFFERS, modes: { options: choices('read-only', 'workspace-write', 'agent') } };
  assert.match(summarize(renamed, { mcpIds: [], permissionMode: 'auto' }, {}), / workspace-write /);
  const unknown = { providers: [], modelInfo: null, modes: { options: [] }, thoughtLevel: null };
  assert.equal(summarize(unknown, defaults, {}), 'undefined/undefined gone gone undefined []');
  assert.equal(summarize(unknown, defaults, { mode: 'plan' }), 'undefined/undefined gone plan undefined []');
});

test('a default is its fixed value, or what was used last', () => {
  const resolved = resolveAssistantDefaults({
    defaults: {
      model: { mode: 'fixed', value: 'fixed' },
      permission: { mode: 'auto', value: 'stale' },
      skills: { mode: 'auto', value: [] },
      mcps: { mode: 'auto', value: ['stale'] },
    },
    preferences: { last_model_id: 'last', last_permission_value: '', last_thought_level_value: 'high' },
  });
  assert.deepEqual(resolved, {
    modelId: 'fixed',
    providerId: undefined,
    permissionMode: undefined,
    thoughtLevel: 'high',
    mcpIds: [],
  });
});

test('the assistant is the one asked for, else the remembered one, else our own engine', () => {
  const agent = { type: 'kestrix', source: 'internal' } as const;
  const assistants = [
    sampleAssistant('other'),
    sampleAssistant('off', { enabled: false }),
    sampleAssistant('preset', { agent, source: 'builtin' }),
    sampleAssistant('engine', { agent, source: 'generated' }),
  ];
  for (const [asked, remembered, expected] of [
    ['preset', 'other', 'preset'],
    ['gone', 'custom:other', 'other'],
    [undefined, 'off', 'engine'],
  ]) {
    assert.equal(pickAssistant(assistants, asked, remembered)?.id, expected);
  }
  const withStudio = [...assistants, sampleAssistant('image-studio')];
  assert.equal(pickAssistant(withStudio, undefined, 'image-studio')?.id, 'image-studio');
  assert.equal(pickAssistant(withStudio, undefined, 'image-studio', { hasStudio: false })?.id, 'engine');
  // What was written for an assistant that has since been deleted or switched off goes to nobody else unasked.
  for (const [asked, shownId, expected] of [
    ['gone', 'gone', undefined],
    [undefined, 'off', undefined],
    ['other', 'gone', 'other'],
    [undefined, 'other', 'engine'],
  ] as const) {
    assert.equal(pickAssistant(assistants, asked, undefined, { shownId })?.id, expected);
  }
});

test('a model offers an effort by its name and protocol, and never keeps one that it lacks', () => {
  for (const [use_model, platform, expected] of [
    ['gpt-5.2', 'openai', 'xhigh'],
    ['gpt-6.2-sol', 'openai', 'xhigh'],
    ['o3-mini', 'custom', 'auto'],
    ['o30', 'openai', undefined],
    ['gpt-5', 'anthropic', undefined],
  ] as const) {
    assert.equal(buildReasoningEffortOption({ use_model, platform }, 'xhigh')?.currentValue, expected, use_model);
  }
});
