/*
 * Pins down the plain functions behind the model and thought-level menus: which models are
 * offered, how search and Enter pick among them, how the ladder of levels is filled, and where the
 * name of a session's model comes from. No component is rendered and no agent is started; plain
 * objects go in and the results are compared. Two small builders make the choices and options that
 * several cases share.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getPrimaryModels } from '../../../common/models/capabilities.ts';
import { i18n } from '../../base/language/i18n.ts';
import { filterModelGroups, findTypedModel } from './model-menu.ts';
import { resolveModelInfo } from './parts/model-info.ts';
import { buildLevelChips, formatRuntimeSelectorLabel, nameTopLevel } from './thought-levels.ts';

/**
 * The label equals the value, so a different label in a result must have been put there by the
 * function under test.
 */
const choices = (...values: string[]) => values.map((value) => ({ value, label: value }));
/**
 * The first argument is the value in force, the rest are the values on offer.
 */
const option = (currentValue: string, ...values: string[]) => ({
  id: '',
  category: '',
  currentValue,
  options: choices(...values),
});

test('only enabled models that can chat with tools are offered', () => {
  const fit = ['gpt-4o', 'my-local-model', 'gemini-2.0-flash', 'Qwen_VL Max'];
  const unfit = ['text-embedding-3-small', 'o1-mini', 'Gemini 1.5 pro', 'dall-e-3', 'gpt-image-1', 'off'];
  assert.deepEqual(getPrimaryModels({ models: [...unfit, ...fit], model_enabled: { off: false } }), fit);
});

test('a search keeps the matching models and drops empty groups', () => {
  const groups = [
    {
      key: 'a',
      models: [
        { id: 'a::1', label: 'Large' },
        { id: 'a::large', label: 'Small' },
      ],
    },
    { key: 'b', models: [{ id: 'tiny' }] },
  ];
  // The query is trimmed and lower-cased before it is compared. The id `a::large` does not match,
  // because an entry with a label is searched by that label alone.
  assert.deepEqual(filterModelGroups(groups, ' LARGE '), [{ key: 'a', models: [{ id: 'a::1', label: 'Large' }] }]);
});

test('Enter chooses the model that was typed whole, else the first that was found, and none before anything is typed', () => {
  const groups = [{ key: 'a', models: [{ id: 'gpt-5-mini' }, { id: '1', label: 'GPT-5' }] }];
  // `gpt` is part of both names and equals neither, so the first one wins. `gpt-5` is part of both
  // too, but it equals the second label once case is ignored.
  const typed = ['', 'gpt', 'gpt-5', 'sonnet'].map((query) => findTypedModel(groups, query)?.id);
  assert.deepEqual(typed, [undefined, 'gpt-5-mini', '1', undefined]);
});

test('well-known thought levels keep their places on the ladder', () => {
  const show = (...values: string[]) =>
    buildLevelChips(choices(...values), i18n.t).map(({ label, isSupported }) => (isSupported ? label : `(${label})`));
  assert.deepEqual(show('high', 'low'), ['low', '(Medium)', 'high', '(Extra high)', '(Maximum)']);
  // `off` has no place on the ladder, so the levels come out as given and no missing ones are
  // filled in.
  assert.deepEqual(show('off', 'low'), ['off', 'low']);
});

test('a single top level is called "Maximum"', () => {
  const label = (...values: string[]) =>
    formatRuntimeSelectorLabel({ modelLabel: 'm', thoughtLevel: nameTopLevel(option('ultra', ...values), i18n.t) });
  assert.equal(label('low', 'ultra'), 'm · Maximum');
  assert.equal(label('max', 'ultra'), 'm · ultra');
});

test("a session's model comes from its option, else from the stream, else from the record", () => {
  const streamed = { available_models: [{ id: 'stored', label: 'Listed' }] };
  assert.equal(resolveModelInfo(option('live', 'live'), streamed, 'stored')?.current_model_label, 'live');
  assert.equal(resolveModelInfo(null, streamed, 'stored')?.current_model_label, 'Listed');
  // An id that the streamed list does not hold is dropped, so the result has a list but no current
  // model.
  assert.equal(resolveModelInfo(null, streamed, 'gone')?.current_model_id, null);
  assert.equal(resolveModelInfo(null, null, 'stored')?.current_model_label, 'stored');
  assert.equal(resolveModelInfo(null, null, undefined), null);
});
