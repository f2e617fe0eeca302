import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import type { ConfigOption, ConfigOptionAnswer } from '../../../common/records/config-option.ts';
import { i18n } from '../../base/language/i18n.ts';
import { classifyAcpConfigError } from './config-errors.ts';
import {
  type ConfigChange,
  changeConfigOption,
  getConfigState,
  loadConfigOptions,
  observeConfigOptions,
  selectThoughtLevel,
} from './config-options.ts';

const inMode = (current_value: string): ConfigOption[] => [
  { id: 'mode', name: 'Mode', type: 'select', current_value, options: [] },
];
const answer = (confirmation: ConfigOptionAnswer['confirmation'], mode: string) => ({
  confirmation,
  config_options: inMode(mode),
});

function setUp(...answers: (ConfigOptionAnswer | Promise<ConfigOptionAnswer>)[]) {
  const conversationId = randomUUID();
  const sent: string[] = [];
  const port = {
    load: async () => inMode('ask'),
    async setConfigOption(_conversationId: string, _optionId: string, value: string) {
      return answers[sent.push(value) - 1] ?? assert.fail('an unexpected request');
    },
  };
  return {
    conversationId,
    sent,
    state: () => getConfigState(conversationId),
    change: (value: string, more: Partial<ConfigChange> = {}) =>
      changeConfigOption({ conversationId, optionId: 'mode', value, port, isBlocked: () => false, ...more }),
  };
}

test('views that open together load once', async (t) => {
  const port = { load: t.mock.fn(async () => inMode('ask')) };
  await Promise.all([loadConfigOptions('shared', port), loadConfigOptions('shared', port)]);
  assert.equal(port.load.mock.callCount(), 1);
  await loadConfigOptions('shared', port);
  assert.equal(port.load.mock.callCount(), 2);
});

test('a change that the agent does not show fails and leaves the former value', async () => {
  for (const [given, expected] of [
    [answer('observed', 'ask'), /config_not_observed/],
    [answer('command_ack', 'yolo'), /command_ack/],
  ] as const) {
    const { change, state } = setUp(given);
    await assert.rejects(change('yolo'), expected);
    assert.deepEqual(state(), { configOptions: inMode('ask'), setStatus: { state: 'idle' }, pendingValues: {} });
  }
});

test('a value stays pending until the agent reports it', async () => {
  const { change, state, conversationId } = setUp(answer('pending_next_turn', 'ask'));
  await change('yolo');
  observeConfigOptions(conversationId, inMode('ask'));
  assert.deepEqual(state().pendingValues, { mode: 'yolo' });
  observeConfigOptions(conversationId, inMode('yolo'));
  assert.deepEqual(state().pendingValues, {});
});

test('a confirmed change ends the wait for an earlier value of that option', async () => {
  const { change, state } = setUp(answer('pending_next_turn', 'ask'), answer('observed', 'plan'));
  await change('yolo');
  await change('plan');
  assert.deepEqual(state().pendingValues, {});
});

test('a second change is refused, and does not end the status of the first', async () => {
  const slow = Promise.withResolvers<ConfigOptionAnswer>();
  const { change, state } = setUp(slow.promise);
  const first = change('yolo');
  await assert.rejects(change('plan'), /config_update_in_progress/);
  assert.deepEqual(state().setStatus, { state: 'setting', optionId: 'mode', requestedValue: 'yolo' });
  slow.resolve(answer('observed', 'yolo'));
  await first;
  assert.deepEqual(state().configOptions, inMode('yolo'));
});

test('a restart that begins during the preparation stops the change', async () => {
  const { change, sent } = setUp();
  let isRestarting = false;
  const prepare = async () => {
    isRestarting = true;
  };
  await assert.rejects(change('yolo', { prepare, isBlocked: () => isRestarting }), /config_update_in_progress/);
  assert.deepEqual(sent, []);
});

test('only levels that are named by their value get our words', () => {
  const options = [
    { value: 'xhigh', name: 'XHigh' },
    { value: 'low', name: 'Quick' },
  ];
  const level = selectThoughtLevel(
    [{ id: 'reasoning_effort', name: '', type: 'select', current_value: 'low', options }],
    i18n.t,
  );
  assert.deepEqual(
    level?.options.map(({ label }) => label),
    ['Extra high', 'Quick'],
  );
});

test("the backend's refusals are told apart by their code", () => {
  for (const [code, expected] of [
    ['runtime_restarting', 'config_update_in_progress'],
    ['confirmation_timeout', 'confirmation_timeout'],
    ['NOT_FOUND', 'unknown'],
  ]) {
    const error = new BackendHttpError({ method: 'PUT', path: '/', status: 409, body: { code } });
    assert.equal(classifyAcpConfigError(error), expected);
  }
});

test('the answer to a load does not undo a list that the agent reported meanwhile', async () => {
  const loading = loadConfigOptions('overtaken', { load: async () => inMode('old') });
  observeConfigOptions('overtaken', inMode('new'));
  await loading;
  assert.deepEqual(getConfigState('overtaken').configOptions, inMode('new'));
});
