// What real agents send when they ask. Where it says more than what is shown here, it was left out.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { tellScope } from '../../../common/permission-request.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());
const chat = await backend.openChat();

const OPTIONS = [
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
];
const list = Array.from({ length: 3_000 }, (_, index) => `item ${(index * 7919) % 3_000}`);
const joined = (lines: string[]) => lines.map((line) => `${line}\n`).join('');
const diff = (path: string, oldText: string | null, newText: string, kind?: string) => ({
  type: 'diff',
  path,
  oldText,
  newText,
  _meta: { kind },
});
const wordsFor = ({ directory }: Confirmation) => ({
  directory: directory && `in ${directory}`,
  notes: { untoldChange: 'not shown', deletion: 'deleted', changedSince: 'changed' },
});
const text = (words: string) => ({ type: 'content', content: { type: 'text', text: words } });
const started = (call: object) => ({ sessionUpdate: 'tool_call', toolCallId: 'c', status: 'in_progress', ...call });
const updated = (call: object) => ({ sessionUpdate: 'tool_call_update', toolCallId: 'c', ...call });

interface Recording {
  name: string;
  file?: string;
  before?: object[];
  toolCall: object;
  after?: object[];
  /** All that a "yes" covers. */
  expected: string | RegExp;
}

const RECORDINGS: Recording[] = [
  {
    name: 'Codex sorts a long list and adds a file',
    before: [
      started({
        title: 'Editing files',
        kind: 'edit',
        content: [
          diff('WORKSPACE/list.txt', joined(list), joined(list.toSorted())),
          diff('WORKSPACE/small.txt', null, 'pear\n'),
        ],
      }),
    ],
    toolCall: {
      kind: 'edit',
      title: 'Edit files',
      locations: [{ path: 'WORKSPACE/list.txt' }, { path: 'WORKSPACE/small.txt' }],
    },
    expected:
      /^WORKSPACE\/list\.txt\n@@(?=.*\n-item 2999\n)(?=.*\n\+item 2999\n).*\nWORKSPACE\/small\.txt\n@@.*\n\+pear$/s,
  },
  {
    name: 'Codex moves a file',
    before: [
      started({ title: 'Editing files', kind: 'edit', content: [diff('WORKSPACE/new.txt', 'one\ntwo\n', 'one\n2\n')] }),
    ],
    toolCall: { kind: 'edit', title: 'Edit files', locations: [{ path: 'WORKSPACE/old.txt' }] },
    expected: 'WORKSPACE/old.txt → WORKSPACE/new.txt\n@@ -1,2 +1,2 @@\n one\n-two\n+2',
  },
  {
    name: 'Codex moves a file to where there is one',
    file: 'mine\n',
    before: [
      started({
        title: 'Editing files',
        kind: 'edit',
        content: [diff('WORKSPACE/a.js', 'one\ntwo\n', 'one\n2\n', 'update')],
      }),
    ],
    toolCall: { kind: 'edit', title: 'Edit files', locations: [{ path: 'WORKSPACE/old.js' }] },
    expected: 'WORKSPACE/old.js → WORKSPACE/a.js\n@@ -1,1 +1,2 @@\n-mine\n+one\n+2',
  },
  {
    name: 'Codex makes a file where there is a workbook',
    file: 'PK\u0003\u0004\0\0[Content_Types].xml',
    before: [
      started({ title: 'Editing files', kind: 'edit', content: [diff('WORKSPACE/a.js', null, 'one\n', 'add')] }),
    ],
    toolCall: { kind: 'edit', title: 'Edit files', locations: [{ path: 'WORKSPACE/a.js' }] },
    expected: 'WORKSPACE/a.js\n@@ -1,1 +1,1 @@\n-PK…[Content_Types].xml\n+one',
  },
  {
    name: 'Codex deletes a file',
    before: [
      started({ title: 'Editing files', kind: 'edit', content: [diff('WORKSPACE/old.txt', 'one\n', '', 'delete')] }),
    ],
    toolCall: { kind: 'edit', title: 'Edit files', locations: [{ path: 'WORKSPACE/old.txt' }] },
    expected: 'WORKSPACE/old.txt\ndeleted\n@@ -1,1 +0,0 @@\n-one',
  },
  {
    name: 'Codex changes a file in two places, and deletes a very large one',
    before: [
      started({
        title: 'Editing files',
        kind: 'edit',
        content: [diff('WORKSPACE/b.txt', 'one\n', '1\n'), diff('WORKSPACE/b.txt', 'nine\n', '9\n')],
      }),
    ],
    toolCall: {
      kind: 'edit',
      title: 'Edit files',
      locations: [{ path: 'WORKSPACE/b.txt' }, { path: 'WORKSPACE/huge.txt' }],
    },
    expected:
      'WORKSPACE/b.txt\n@@ -1,1 +1,1 @@\n-one\n+1\nWORKSPACE/b.txt\n@@ -1,1 +1,1 @@\n-nine\n+9\nWORKSPACE/huge.txt\nnot shown',
  },
  {
    name: 'Codex keeps a very large change to itself',
    before: [started({ title: 'Editing files', kind: 'edit', content: [] })],
    toolCall: { kind: 'edit', title: 'Edit files', locations: [{ path: 'WORKSPACE/huge.txt' }] },
    expected: 'WORKSPACE/huge.txt\nnot shown',
  },
  {
    name: 'Codex runs a command in another folder',
    toolCall: { kind: 'execute', title: 'rm -rf build', rawInput: { command: 'rm -rf build', cwd: '/other' } },
    expected: 'rm -rf build\nin /other',
  },
  {
    name: "Codex runs a command in the conversation's own folder",
    toolCall: { kind: 'execute', title: 'rm -rf build', rawInput: { command: 'rm -rf build', cwd: 'WORKSPACE' } },
    expected: 'rm -rf build',
  },
  {
    name: 'Claude adds a line',
    file: 'one\ntwo\nconst a = 1;\nfour\n',
    toolCall: {
      kind: 'edit',
      title: 'Edit a.js',
      content: [diff('WORKSPACE/a.js', 'const a = 1;', 'const a = 1;\nconst b = 2;')],
      locations: [{ path: 'WORKSPACE/a.js' }],
      rawInput: { file_path: 'WORKSPACE/a.js', old_string: 'const a = 1;', new_string: 'const a = 1;\nconst b = 2;' },
    },
    expected: 'WORKSPACE/a.js\n@@ -1,4 +1,5 @@\n one\n two\n const a = 1;\n+const b = 2;\n four',
  },
  {
    name: 'Claude changes lines of a file from Windows',
    file: 'one\r\ntwo\r\nthree\r\n',
    toolCall: {
      kind: 'edit',
      title: 'Edit a.js',
      content: [diff('WORKSPACE/a.js', 'two\nthree', '2\n3')],
      rawInput: { file_path: 'WORKSPACE/a.js', old_string: 'two\nthree', new_string: '2\n3' },
    },
    expected: 'WORKSPACE/a.js\n@@ -1,3 +1,3 @@\n one\n-two\n-three\n+2\n+3',
  },
  {
    name: 'Claude replaces a word wherever it stands',
    file: 'the two\nthree\ntwo by two\n',
    toolCall: {
      kind: 'edit',
      title: 'Edit a.js',
      content: [diff('WORKSPACE/a.js', 'two', '2')],
      rawInput: { file_path: 'WORKSPACE/a.js', old_string: 'two', new_string: '2', replace_all: true },
    },
    expected: 'WORKSPACE/a.js\n@@ -1,3 +1,3 @@\n-the two\n+the 2\n three\n-two by two\n+2 by 2',
  },
  {
    name: 'Claude runs a command',
    toolCall: {
      kind: 'execute',
      title: 'cd /other && rm -rf build',
      content: [{ type: 'content', content: { type: 'text', text: 'Clean' } }],
      rawInput: { command: 'cd /other && rm -rf build', description: 'Clean' },
    },
    expected: 'Clean\ncd /other && rm -rf build',
  },
  {
    name: 'Claude runs a command outside of the sandbox, in the background',
    toolCall: {
      kind: 'execute',
      title: 'npm start',
      rawInput: { command: 'npm start', timeout: 60_000, run_in_background: true, dangerouslyDisableSandbox: true },
    },
    expected: 'npm start\nrun_in_background: true\ndangerouslyDisableSandbox: true',
  },
  {
    name: 'Gemini runs a command in a folder below',
    toolCall: {
      kind: 'execute',
      title: 'rm -rf build',
      content: [{ type: 'content', content: { type: 'text', text: '[in sub] (Clean)' } }],
      locations: [],
    },
    expected: '[in sub] (Clean)',
  },
  {
    name: 'Qwen runs a command in a folder below',
    toolCall: {
      kind: 'execute',
      title: 'rm -rf build [in WORKSPACE/sub] (Clean)',
      content: [],
      rawInput: { command: 'rm -rf build', directory: 'WORKSPACE/sub', description: 'Clean', is_background: false },
    },
    expected: 'Clean\nrm -rf build\nin WORKSPACE/sub',
  },
  {
    name: 'OpenCode reads a file that it has named before',
    before: [
      started({ title: 'read', kind: 'read', status: 'pending', rawInput: {} }),
      updated({ title: 'read', kind: 'read', rawInput: { filePath: 'WORKSPACE/.env' } }),
    ],
    toolCall: { kind: 'read', title: 'read', locations: [], rawInput: {} },
    expected: '{\n  "filePath": "WORKSPACE/.env"\n}',
  },
  {
    name: 'OpenCode runs a command in another folder',
    before: [
      started({ title: 'bash', kind: 'execute', rawInput: { cwd: 'WORKSPACE' } }),
      updated({ title: 'rm -rf build', kind: 'execute', rawInput: { command: 'rm -rf build', workdir: '/other' } }),
    ],
    toolCall: { kind: 'other', title: 'rm -rf build', rawInput: { command: 'rm -rf build', directories: ['/other'] } },
    expected: 'rm -rf build\ndirectories: ["/other"]\nin /other',
  },
  {
    name: 'OpenCode calls a tool, and says only then with what',
    before: [started({ title: 'tracker_create', kind: 'other', status: 'pending', rawInput: {} })],
    toolCall: { kind: 'other', title: 'tracker_create', locations: [], rawInput: {} },
    after: [updated({ title: 'tracker_create', kind: 'other', rawInput: { title: 'Mend it' } })],
    expected: '{\n  "title": "Mend it"\n}',
  },
  {
    name: 'Kimi replaces a file',
    file: 'one\n',
    before: [
      started({ title: 'Write', kind: 'edit', status: 'pending', content: [] }),
      updated({ content: [text('{"path":"WORKSPACE/a.js","content":"two\\n"}')] }),
    ],
    toolCall: { title: 'Write', content: [text('Requesting approval to Writing WORKSPACE/a.js')] },
    expected: 'WORKSPACE/a.js\n@@ -1,1 +1,1 @@\n-one\n+two',
  },
  {
    name: 'Kimi runs a command in another folder',
    before: [started({ title: 'Bash', kind: 'execute', content: [text('{"command":"rm -rf build","cwd":"/other"}')] })],
    toolCall: { title: 'Bash', content: [text('Requesting approval to Running: rm -rf build')] },
    expected: 'rm -rf build\nin /other',
  },
  {
    name: 'A tool of an MCP server takes a command, and is told not only to try it',
    toolCall: { kind: 'other', title: 'deploy', rawInput: { command: 'restart', host: 'b', dry_run: false } },
    expected: 'restart\nhost: "b"\ndry_run: false',
  },
];

for (const { name, file, before, toolCall, after: later, expected } of RECORDINGS) {
  test(`${name}, and all of that is told`, async () => {
    if (file) writeFileSync(join(chat.workspace, 'a.js'), file);
    const recording = {
      before,
      request: { toolCall: { toolCallId: 'c', ...toolCall }, options: OPTIONS },
      after: later,
    };
    const sent = await chat.send(`replay ${JSON.stringify(recording)}`);
    const request = await chat.waitForRequest();
    const told = tellScope(request, wordsFor(request)).replaceAll(chat.workspace, 'WORKSPACE');
    if (typeof expected === 'string') assert.equal(told, expected);
    else assert.match(told, expected);
    assert.deepEqual(
      request.options.map(({ value }) => value),
      ['once', 'always', 'reject'],
    );
    await chat.confirm(request, 'reject');
    await chat.outcomeOf(sent);
  });
}

for (const {
  name,
  before,
  change: [oldText, newText],
  kind,
  again,
} of [
  { name: 'make a file', change: [null, 'pear\n'], kind: 'add', again: 'changed\n@@ -1,1 +1,1 @@\n-mine\n+pear' },
  {
    name: 'delete a file',
    before: 'one\ntwo\n',
    change: ['one\ntwo\n', ''],
    kind: 'delete',
    again: 'changed\ndeleted\n@@ -1,1 +0,0 @@\n-mine',
  },
  { name: 'change words of a file', before: 'one\ntwo\n', change: ['one', '1'], kind: 'update' },
] as const) {
  test(`a yes to ${name} ${again ? 'does not cover' : 'leaves'} what somebody writes there meanwhile`, async () => {
    const file = join(chat.workspace, `${name}.txt`);
    if (before) writeFileSync(file, before);
    const recording = {
      before: [started({ title: 'Editing files', kind: 'edit', content: [diff(file, oldText, newText, kind)] })],
      request: {
        toolCall: { toolCallId: 'c', kind: 'edit', title: 'Edit files', locations: [{ path: file }] },
        options: OPTIONS,
      },
    };
    const sent = await chat.send(`replay ${JSON.stringify(recording)}`);
    const request = await chat.waitForRequest();
    writeFileSync(file, 'mine\n');
    await chat.confirm(request, 'always');
    if (again) {
      const next = await chat.waitForRequest();
      assert.equal(tellScope(next, wordsFor(next)), `${file}\n${again}`);
      await chat.confirm(next, 'reject');
    }
    const { outcome } = JSON.parse((await chat.outcomeOf(sent)).text);
    assert.equal(outcome.optionId, again ? 'reject' : 'always');
  });
}

const QUESTIONS = [
  {
    name: 'Qwen',
    recording: {
      request: {
        toolCall: {
          toolCallId: 'c',
          kind: 'think',
          title: 'Ask user 1 question',
          rawInput: {
            questions: [
              {
                question: 'Which fruit?',
                header: 'Fruit',
                multiSelect: false,
                options: [{ label: 'Fig' }, { label: 'Pear' }],
              },
            ],
          },
        },
        options: [
          { optionId: 'proceed_once', name: 'Submit', kind: 'allow_once' },
          { optionId: 'cancel', name: 'Cancel', kind: 'reject_once' },
        ],
      },
    },
    answer: { outcome: { outcome: 'selected', optionId: 'proceed_once' }, answers: { 0: 'Fig' } },
  },
  {
    name: 'Codex',
    recording: {
      elicitation: {
        mode: 'form',
        message: 'Codex needs your input to continue.',
        requestedSchema: {
          type: 'object',
          properties: {
            fruit: {
              type: 'string',
              title: 'Which fruit?',
              description: 'Fruit',
              oneOf: [
                { const: 'Fig', title: 'Fig' },
                { const: 'Pear', title: 'Pear' },
              ],
              _meta: { codex: { isOther: true, isSecret: false } },
            },
            fruit_note: { type: 'string', title: 'Additional answer or note' },
          },
          required: ['fruit'],
        },
      },
    },
    answer: { action: 'accept', content: { fruit: 'Fig' } },
  },
];

for (const { name, recording, answer } of QUESTIONS) {
  test(`${name} gets the answer to its question`, async () => {
    const sent = await chat.send(`replay ${JSON.stringify(recording)}`);
    const { id, questions } = await chat.waitForRequest();
    assert.partialDeepStrictEqual(questions, [{ header: 'Fruit', question: 'Which fruit?' }]);
    await chat.call('POST', `/asks/${id}/answer`, { answers: [{ question: 'Which fruit?', labels: ['Fig'] }] });
    assert.deepEqual(JSON.parse((await chat.outcomeOf(sent)).text), answer);
  });
}

test('an optional text of its own after a choice is a question, and may stay open', async () => {
  const requestedSchema = {
    type: 'object',
    properties: {
      priority: { type: 'string', enum: ['low', 'high'] },
      assignee: { type: 'string', title: 'Assignee' },
    },
  };
  const sent = await chat.send(
    `replay ${JSON.stringify({ elicitation: { mode: 'form', message: 'File it', requestedSchema } })}`,
  );
  const { id, questions = [] } = await chat.waitForRequest();
  assert.deepEqual(
    questions.map(({ id, is_other, is_optional }) => [id, is_other, is_optional]),
    [
      ['priority', false, false],
      ['assignee', true, true],
    ],
  );
  const answers = [['high'], []].map((labels) => ({ question: '?', labels }));
  await chat.call('POST', `/asks/${id}/answer`, { answers });
  assert.deepEqual(JSON.parse((await chat.outcomeOf(sent)).text), { action: 'accept', content: { priority: 'high' } });
});

test('a question that Codex goes on without is no request: any message answers it', async () => {
  const requestedSchema = { type: 'object', properties: { fruit: { type: 'string', enum: ['Fig', 'Pear'] } } };
  const elicitation = { mode: 'form', message: 'Fruit?', requestedSchema, _meta: { codex: { delivery: 'async' } } };
  const later = [{ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Meanwhile' } }];
  const sent = await chat.send(`replay ${JSON.stringify({ elicitation, after: later })}`);
  await chat.waitForText(sent, 'Meanwhile');
  assert.deepEqual(await chat.call('GET', '/confirmations'), []);
  await chat.call('POST', '/cancel', sent);
  await chat.outcomeOf(sent);
});
