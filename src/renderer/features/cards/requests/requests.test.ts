/*
 * Checks the logic behind the request cards without rendering any: answering once, wording options
 * and facts, reading forms and collecting answers. Texts are compared in English through the `t`
 * of the test support, so a changed translation can fail these tests too. Most cases are small
 * literal requests, run through the same functions that the cards call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../test/support/english.ts';
import {
  describeOwnTool,
  describeToolPermission,
  toToolPermissionAnswer,
} from '../../../../common/permission-request.ts';
import type { AcpPermissionContent, PermissionContent } from '../../../../common/records/confirmation.ts';
import { createStore } from '../../../base/react/store.ts';
import { answerTo, sendAnswer, UNANSWERED } from './answer.ts';
import { parseElicitationSchema, toElicitationContent, validateElicitationValues } from './elicitation.ts';
import { listFacts } from './facts.ts';
import { describeAcpPermission } from './permission.ts';
import { NO_ANSWER, toAskAnswers } from './questions.ts';

const labelsOf = ({ options }: { options: { label: string }[] }) => options.map(({ label }) => label);
/**
 * Wraps bare properties in a complete form request, in the snake case spelling of the schema key.
 */
const form = (properties: object, required: unknown[] = []) =>
  parseElicitationSchema({ mode: 'form', requested_schema: { type: 'object', properties, required } });

test('a request is answered once, unless the answer fails or the options change', async () => {
  const state = createStore(UNANSWERED);
  const sent: string[] = [];
  // `offer` stands for the set of options on show; a different one means that the request has
  // changed.
  const answer = (choice: string, offer = 'first') =>
    sendAnswer(state.update, { choice, offer }, async () => {
      // The choice is noted before the failure, so `sent` lists attempts, not successes.
      sent.push(choice);
      if (choice === 'lost') throw new Error('offline');
    });
  // The failure shows in the state and not as a rejection, which would end the test here.
  await answer('lost');
  assert.equal(state.get().phase, 'failed');
  // All three start before the first is done. "double click" repeats the same offer, and "too
  // early" has a new offer while "allow" is still on its way, so neither is sent.
  await Promise.all([answer('allow'), answer('double click'), answer('too early', 'second')]);
  // The same offer has been answered by now, so this is not sent either.
  await answer('late');
  // The kept answer belongs to the first offer. Seen from the second the request is open again,
  // which lets "anew" through.
  assert.equal(answerTo('second', state.get()).phase, 'open');
  await answer('anew', 'second');
  assert.deepEqual(sent, ['lost', 'allow', 'anew']);
});

test('options are worded, and those of Codex last for one request', () => {
  const options: PermissionContent['options'] = [
    { value: 'proceed_once', label: 'messages.confirmation.yesAllowOnce' },
    {
      value: 'proceed_always_server',
      label: 'messages.confirmation.yesAlwaysAllowServer',
      params: { serverName: 'x' },
    },
    { value: 'other', label: 'settings' },
    { value: 'cancel', label: '' },
  ];
  // The empty label is replaced by the option's place, the fourth.
  assert.deepEqual(labelsOf(describeToolPermission({ call_id: 'a', options }, t)), [
    'Yes, allow once',
    'Yes, always allow all tools from server "x"',
    'settings',
    'Option 4',
  ]);
  // The prefix in the call id is all that differs from the call above, and it costs one of the
  // four options.
  assert.equal(describeToolPermission({ call_id: 'codex:a', options }, t).options.length, 3);

  // The prefixed id removes "Always allow". "ALLOW" has no id and is named by its original place,
  // hence "option_1", although it comes first in the result. "Never" stays, because only
  // `allow_always` is filtered out.
  const acp: AcpPermissionContent = {
    tool_call: {
      tool_call_id: 'codex:a',
      title: 'CommandExecution',
    },
    command: 'ls',
    description: 'Why',
    directory: '/w',
    options: [
      { option_id: 'x', name: 'Always allow', kind: 'allow_always' },
      { name: 'ALLOW', kind: 'allow_once' },
      { option_id: 'n', name: 'Never', kind: 'reject_always' },
    ],
  };
  // `description` is undefined because the request brings a reason; the summary's body text would
  // stand there only without one.
  assert.deepEqual(describeAcpPermission(acp, t), {
    title: 'Local operation needs approval',
    reason: 'Why',
    description: undefined,
    directory: 'Working directory: /w',
    operationKind: 'execute',
    options: [
      { value: 'option_1', label: 'Allow once' },
      { value: 'n', label: 'Never' },
    ],
  });
});

test('all that a tool will be sent is told, in our own words where the tool is ours', () => {
  // The reason equals the `description` setting of the first case, which is therefore not told a
  // second time. The zero in that case must survive as the text "0".
  const named = { title: 'create (Tracker)', reason: 'Why' };
  const factsOf = (...args: Parameters<typeof listFacts>) => listFacts(...args).map(({ label, text }) => [label, text]);
  for (const [settings, own_tool, expected] of [
    [
      { body: 'a\nb', n: 0, description: 'Why' },
      undefined,
      [
        ['body', 'a\nb'],
        ['n', '0'],
      ],
    ],
    [{ command: ['rm', 'a'] }, undefined, [['command', '[\n  "rm",\n  "a"\n]']]],
    [
      { kind: 'image', prompt: 'A cat', files: ['/a', '/b'] },
      'generate_media',
      [
        ['Prompt', 'A cat'],
        ['Reference images', '/a\n/b'],
      ],
    ],
  ] as const) {
    // The same kind of value is worded in two ways: a list is shown as JSON for a foreign tool,
    // but line by line for our own, where `kind` is also left out.
    assert.deepEqual(factsOf({ settings, own_tool }, named, t), expected);
  }
  // The only setting is already part of the title, so there is nothing to add.
  assert.deepEqual(factsOf({ settings: { path: '/etc/hosts' } }, { title: 'Read /etc/hosts' }, t), []);

  const options = ['tool', 'server'].map((value) => ({ value: `proceed_always_${value}`, label: value }));
  const order = describeToolPermission(
    { call_id: 'a', own_tool: 'generate_media', title: 'generate_media', options },
    t,
  );
  // Of two lasting options just one remains for this tool, with a wording of its own.
  assert.deepEqual([order.title, labelsOf(order)], ['Order a picture', ['Yes, always allow pictures and videos']]);
  assert.match(String(order.description), /costs money/);
  const deletion = describeOwnTool('delete_task', { takesFiles: true }, t);
  assert.match(String(deletion.description), /conversations .+ Files kept with a chat/);
});

test('a quote is confirmed or cancelled by a bare value, and only "proceed_always" is sent as lasting', () => {
  const options = ['allow', 'proceed_always', 'reject'].map((value) => ({ value, label: value }));
  const plain = { call_id: 'a', options };
  const quote = { ...plain, raw_input: { kind: 'orvel_media_quote' } };
  // Three options come down to two, as the kind in `raw_input` marks the request as a quote.
  assert.deepEqual(labelsOf(describeToolPermission(quote, t)), ['Confirm', 'Cancel']);
  // The data is the bare text here, and an object with a `value` for the plain request below.
  assert.deepEqual(toToolPermissionAnswer(quote, 'allow'), { data: 'allow', always_allow: false });
  assert.deepEqual(toToolPermissionAnswer(plain, 'proceed_always'), {
    data: { value: 'proceed_always' },
    always_allow: true,
  });
  // The value has to match exactly; sharing the beginning is not enough.
  assert.equal(toToolPermissionAnswer(plain, 'proceed_always_tool').always_allow, false);
});

test('a form with a rule that cannot be checked can only be declined', () => {
  // No form at all gives undefined, which differs from a form that is not supported.
  assert.equal(parseElicitationSchema({ mode: 'url' }), undefined);
  // Null rules count as not set, even on a required field.
  assert.equal(form({ a: { type: 'string', pattern: null, format: null } }, ['a'])?.supported, true);
  assert.equal(form({ a: { type: 'string' } }, ['b'])?.supported, false);
  // Each entry fails for another reason: an unknown type, rules that are no object, a rule that
  // cannot be checked, an unknown format and a choice that is no plain value.
  for (const a of [
    { type: 'array' },
    'text',
    { type: 'string', pattern: 'x' },
    { type: 'string', format: 'ipv4' },
    { type: 'string', enum: [{}] },
  ]) {
    assert.equal(form({ a })?.supported, false);
  }
});

test('values are checked against their fields', () => {
  for (const [rules, good, bad] of [
    [{ type: 'string', format: 'email' }, 'a@b.c', 'a@b'],
    [{ type: 'string', format: 'uri' }, 'https://a.b', 'a.b'],
    [{ type: 'string', format: 'date' }, '2025-01-31', '2025-13-01'],
    [{ type: 'string', minLength: 2 }, 'ab', 'a'],
    [{ type: 'integer', minimum: 0 }, 0, 1.5],
    [{ type: 'number', maximum: 2 }, 1.5, 3],
    [{ type: 'number', enum: [1, 2] }, 2, '2'],
    [{ type: 'boolean' }, false, ''],
  ] as const) {
    // The field is called "constructor" because every plain object inherits that name, so a
    // careless lookup would find something. Should parsing fail, the empty list would accept the
    // bad value as well, and the comparison below would catch it.
    const fields = form({ constructor: rules }, ['constructor'])?.fields ?? [];
    const verdicts = [good, bad].map((value) => validateElicitationValues(fields, new Map([['constructor', value]])));
    assert.deepEqual(verdicts, [true, false], JSON.stringify(rules));
  }
  // Without `required`, an emptied field is valid whatever its format, and it is left out of what
  // is sent.
  const emptied = new Map([['mail', '']]);
  assert.ok(validateElicitationValues(form({ mail: { type: 'string', format: 'email' } })?.fields ?? [], emptied));
  assert.deepEqual(toElicitationContent(emptied), {});
});

test('a typed answer counts only while it is the chosen one and not blank', () => {
  const questions = [{ id: 'a', question: 'A?' }, { question: 'B?' }];
  const chosen = { labels: ['Red'], other: 'left over', otherSelected: false };
  const typed = (other: string) => ({ ...NO_ANSWER, other, otherSelected: true });
  // The second question has no state and counts as unanswered, so nothing is returned, not even
  // the first answer.
  assert.equal(toAskAnswers(questions, { 0: chosen }), undefined);
  assert.equal(toAskAnswers(questions, { 0: chosen, 1: typed('  ') }), undefined);
  // "left over" is ignored because it is not selected, and " teal " is trimmed. The second answer
  // must have no `id` key at all, as a strict comparison tells that from an undefined one.
  assert.deepEqual(toAskAnswers(questions, { 0: chosen, 1: typed(' teal ') }), [
    { id: 'a', question: 'A?', labels: ['Red'] },
    { question: 'B?', labels: ['teal'] },
  ]);
});
