/*
 * Checks that the three parsers give the same choices for each form in which capabilities are
 * reported, and nothing for input that does not fit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseRuntimeModelInfo, parseRuntimeModeOptions, parseRuntimeThoughtLevel } from './agent-runtime-catalog.ts';

const select = (category: string, options: unknown[], more = {}) => ({ category, type: 'select', options, ...more });

test('config options are read as a list, inside a record, and as the JSON text of either', () => {
  const list = [select('model', [{ value: 'a' }, { value: 'b', name: 'Bee' }], { selected_value: 'b' })];
  // Two forms, each as a value and as JSON text, make four runs with one expected result.
  for (const config_options of [list, { config_options: list }].flatMap((form) => [form, JSON.stringify(form)])) {
    assert.deepEqual(parseRuntimeModelInfo({ config_options }), {
      current_model_id: 'b',
      current_model_label: 'Bee',
      available_models: [
        { id: 'a', label: 'a' },
        { id: 'b', label: 'Bee' },
      ],
    });
  }
});

test('the older forms stand in for an option without values', () => {
  // The blank text and the entry without an id must drop out, while the bare `'y'` becomes both
  // value and label.
  const entries = [{ id: 'x', name: 'Name', label: 'Label' }, ' ', { name: 'no id' }, 'y'];
  const capabilities = {
    config_options: [select('model', []), select('mode', [])],
    available_models: { available_models: entries },
    available_modes: JSON.stringify({ currentModeId: 'y', available_modes: entries }),
  };
  // Models prefer `label` and modes prefer `name`, so the same entry reads "Label" here and "Name"
  // below. No current id is given, so the first model is the current one.
  assert.equal(parseRuntimeModelInfo(capabilities)?.current_model_label, 'Label');
  assert.deepEqual(parseRuntimeModeOptions(capabilities), {
    currentMode: 'y',
    options: [
      { value: 'x', label: 'Name' },
      { value: 'y', label: 'y' },
    ],
  });
});

test('a thought level is also found by its id, and only as a select', () => {
  // There is no `category` here, so only the id can match. The empty value must not become a
  // choice.
  const option = { id: 'reasoning_effort', type: 'select', options: [{ value: '' }, { value: 'low' }] };
  assert.deepEqual(parseRuntimeThoughtLevel({ config_options: [option] })?.options, [{ value: 'low', label: 'low' }]);
  assert.equal(parseRuntimeThoughtLevel({ config_options: [{ ...option, type: 'boolean' }] }), null);
});

test('rubbish offers nothing', () => {
  // The list with `'a'` fails too: config options must be records, and the older forms need a
  // record around their list.
  for (const value of [undefined, null, 7, '{', [null, 'a'], { config_options: 1, available_models: 'x' }]) {
    const capabilities = { config_options: value, available_models: value, available_modes: value };
    assert.equal(parseRuntimeModelInfo(capabilities), null);
    assert.deepEqual(parseRuntimeModeOptions(capabilities), { options: [] });
    assert.equal(parseRuntimeThoughtLevel(capabilities), null);
  }
});
