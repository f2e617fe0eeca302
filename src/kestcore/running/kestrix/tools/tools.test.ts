import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import iconv from 'iconv-lite';
import { startTestEngine } from '../../../../../test/support/kestrix-engine.ts';
import { MCP_SERVER_PATH } from '../../../../../test/support/mcp-server.ts';
import { readSampleDocument } from '../../../../../test/support/preview-page.ts';
import { listProcesses } from '../../../../../test/support/processes.ts';
import { PICTURE } from '../../../../../test/support/scripted-agent/samples.ts';
import { startServer } from '../../../../../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../../test/support/wait-for.ts';
import { readMcpStatuses, readToolCallMeta } from '../../../base/acp/kestrix-contract.ts';
import { startCommand } from './command.ts';

const folder = createTemporaryFolder();
const engine = await startTestEngine(folder.path);
after(() => engine.stop().then(folder.remove));

const shell = (command: string, more = {}) => ({ name: 'Shell', input: { command, ...more } });
const write = (path: string, content = 'new') => ({ name: 'WriteFile', input: { path, content } });
const read = (path: string, more = {}) => ({ name: 'ReadFile', input: { path, ...more } });
const edit = (path: string, old_string: string, new_string: string) => ({
  name: 'Edit',
  input: { path, old_string, new_string },
});

for (const { mode, asked, made } of [
  { mode: 'default', asked: ['edit', 'execute'], made: [false, false] },
  { mode: 'auto_edit', asked: ['execute'], made: [true, false] },
  { mode: 'yolo', asked: [], made: [true, true] },
]) {
  test(`in the mode "${mode}" the user is asked for [${asked}], and what is declined does not happen`, async () => {
    const session = await engine.open();
    await session.set('mode', mode);
    session.decide = () => 'cancel';
    await session.call(write('a/file'), shell('touch marker'), { name: 'ListDirectory', input: {} });

    assert.deepEqual(
      session.asked.map(({ toolCall }) => toolCall.kind),
      asked,
    );
    assert.deepEqual(
      ['a/file', 'marker'].map((name) => existsSync(join(session.cwd, name))),
      made,
    );
    assert.equal(session.updates().filter(({ _meta }) => readToolCallMeta(_meta)?.isCancelled).length, asked.length);
  });
}

test('a link does not lead out of the workspace unasked, but an attached file may be read', async () => {
  const session = await engine.open();
  const outside = join(folder.path, 'outside_kestui_1712345678901.txt');
  writeFileSync(outside, 'private');
  symlinkSync(outside, join(session.cwd, 'link'));
  session.decide = () => 'cancel';
  const search = { name: 'Search', input: { pattern: 'private' } };
  const results = await session.call(read('link'), edit('link', 'a guess', ''), search);
  assert.deepEqual(results, ['The user declined this call', 'The user declined this call', '[Nothing found]']);

  await session.prompt([{ type: 'resource_link', name: 'outside.txt', uri: pathToFileURL(outside).href }]);
  assert.deepEqual(await session.call(read(outside)), ['private']);
  const titles = session.updates().flatMap((update) => (update.sessionUpdate === 'tool_call' ? update.title : []));
  assert.equal(titles.at(-1), 'Read outside.txt');
  await session.set('mode', 'auto_edit');
  await session.call(write('link'));
  assert.equal(readFileSync(outside, 'utf8'), 'private');
});

test('"always" lasts for the conversation and covers only the programs that were allowed', async () => {
  const first = await engine.open();
  first.decide = () => 'proceed_always';
  await first.call(shell('echo one && pwd'), shell('echo "a; rm b"'), shell('sh -c true'));

  const session = await engine.open({ resume: first.sessionId });
  session.decide = () => 'cancel';
  const risky = ['echo a; rm b', 'echo $(rm b)', 'echo a > b', 'echo a\nrm b', 'PATH=. echo', 'rm b', 'sh -c "rm b"'];
  await session.call(...['echo two', 'pwd | echo', ...risky].map((command) => shell(command)));
  assert.deepEqual(
    session.asked.map(({ toolCall }) => toolCall.title),
    risky,
  );

  const fork = await engine.open({ fork: first.sessionId });
  await fork.call(shell('echo three'));
  assert.equal(fork.asked.length, 1);

  // Whoever asks for approval again gets it.
  for (const mode of ['yolo', 'default']) await session.set('mode', mode);
  session.asked.length = 0;
  await session.call(shell('echo four'));
  assert.equal(session.asked.length, 1);
});

test('"always" for a file outside the workspace covers no other one', async () => {
  const session = await engine.open();
  const outside = dirname(session.cwd);
  session.decide = () => 'proceed_always';
  await session.call(read(join(outside, 'a')), read(join(outside, 'a')), read(join(outside, 'b')));
  assert.equal(session.asked.length, 2);
});

test('"always" for listing a folder does not let its files be searched, which in turn covers the list', async () => {
  const session = await engine.open();
  const path = dirname(session.cwd);
  const [list, search] = [
    { name: 'ListDirectory', input: { path } },
    { name: 'Search', input: { path, pattern: 'password', glob: 'none' } },
  ];
  session.decide = () => 'proceed_always';
  await session.call(list, { name: 'Search', input: { path, glob: 'none' } }, search, search);
  assert.equal(session.asked.length, 2);

  const other = await engine.open();
  other.decide = () => 'proceed_always';
  await other.call(search, list);
  assert.equal(other.asked.length, 1);
});

test('a package manager may keep bare repositories, and call Git in them', async () => {
  const session = await engine.open();
  writeFileSync(
    join(session.cwd, 'fetch'),
    'git init --quiet --bare cache && cd cache && git remote add origin /there',
  );
  assert.deepEqual(await session.call(shell('sh fetch')), ['[No output]']);
});

test('files that are written unasked do not make a repository, whose configuration Git would run', async () => {
  const session = await engine.open();
  await session.set('mode', 'auto_edit');
  session.decide = () => 'cancel';
  const config = '[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = "touch marker; false"';
  await session.call(write('objects/a'), write('refs/a'), write('config', config), write('HEAD', 'ref: refs/heads/a'));
  assert.deepEqual(
    session.asked.map(({ toolCall }) => toolCall.title),
    ['Write HEAD'],
  );

  // As in a repository that was unpacked here.
  writeFileSync(join(session.cwd, 'HEAD'), 'ref: refs/heads/a');
  await session.call(write('config', config));
  assert.equal(session.asked.length, 2);
  session.decide = () => 'proceed_once';
  await session.call(shell('git status'));
  assert.ok(!existsSync(join(session.cwd, 'marker')));
});

test('an edit changes exactly what was shown, or nothing', async () => {
  const session = await engine.open();
  const file = join(session.cwd, 'notes.txt');
  writeFileSync(file, 'one\r\ntwo\r\ntwo\r\n');
  const results = await session.call(
    edit('notes.txt', 'two', 'x'),
    edit('notes.txt', 'three', 'x'),
    edit('notes.txt', 'one\ntwo', '$&\n2'),
  );
  assert.match(results.join('|'), /occurs 2 times.*\|.*not found.*\|Changed notes.txt/);
  const newText = '$&\r\n2\r\ntwo\r\n';
  assert.equal(readFileSync(file, 'utf8'), newText);
  const diff = { type: 'diff', path: file, oldText: 'one\r\ntwo\r\ntwo\r\n', newText };
  assert.deepEqual(
    session.asked.map(({ toolCall }) => toolCall.content),
    [[diff]],
  );

  session.decide = () => {
    writeFileSync(file, 'typed by the user');
    return 'proceed_once';
  };
  assert.match(String(await session.call(read('notes.txt'), write('notes.txt'))), /changed meanwhile/);
  assert.match(String(await session.call(write('notes.txt'))), /not seen; read it first/);
  assert.equal(readFileSync(file, 'utf8'), 'typed by the user');
  await session.set('mode', 'yolo');
  await session.call(read('notes.txt'), write('notes.txt', 'one\ntwo\nthree'));
  writeFileSync(file, 'one\ntwo\nfour');
  const [, refusal] = await session.call(read('notes.txt', { limit: 2 }), write('notes.txt'));
  assert.match(String(refusal), /not seen/);
  await session.call(read('notes.txt', { offset: 3 }), write('notes.txt', 'five'), write('notes.txt', 'six'));
  assert.equal(readFileSync(file, 'utf8'), 'six');
  writeFileSync(file, `${'x'.repeat(70_000)}\nend`);
  const [page, , refused] = await session.call(
    read('notes.txt'),
    read('notes.txt', { offset: 2 }),
    write('notes.txt', 'seven'),
  );
  assert.match(String(page), /cut here.*\n.*offset 2/);
  assert.match(String(refused), /not seen/);
  await session.set('mode', 'default');

  session.decide = () => {
    renameSync(session.cwd, `${session.cwd}-moved`);
    return 'proceed_once';
  };
  assert.match(String(await session.call(write('new/file'))), /folder .* was moved or deleted/);
  assert.equal(existsSync(session.cwd), false);
});

test('a file is read again before it is replaced, once a long history goes without what it held', async () => {
  const session = await engine.open();
  await session.set('mode', 'yolo');
  for (const name of ['old.txt', 'new.txt']) writeFileSync(join(session.cwd, name), '-'.repeat(9_000));
  session.stub.reply(
    { toolCalls: [read('old.txt')] },
    { toolCalls: [read('new.txt')], usage: { input: 250_000, output: 5 } },
    { toolCalls: [write('old.txt'), write('new.txt')] },
  );
  await session.prompt('Go on');
  const [refused, changed] = session.sent().slice(-2);
  assert.match(String(refused?.content), /not seen/);
  assert.match(String(changed?.content), /Changed new.txt/);
});

test('a text that is no UTF-8 is read, found and edited in its own encoding', async () => {
  const session = await engine.open();
  await session.set('mode', 'yolo');
  for (const [encoding, before, after] of [
    ['win1252', 'Kunde;Straße\r\nMüller;3 €\r\n', 'Kunde;Straße\r\nMüller;4 €\r\n'],
    ['win1251', 'Имя;Город\nИван;3\n', 'Имя;Город\nИван;4\n'],
    ['shift_jis', '名前;住所\n田中;3\n', '名前;住所\n田中;4\n'],
    ['utf-16le', '\uFEFFName\t3\n', '\uFEFFName\t4\n'],
  ] as const) {
    const file = join(session.cwd, 'list.csv');
    writeFileSync(file, iconv.encode(before, encoding));
    const search = { name: 'Search', input: { pattern: before.slice(1, 4) } };
    const calls = [read('list.csv'), search, edit('list.csv', '3', '4'), edit('list.csv', '4', '\u{1F600}')];
    const [text, found, changed, refused] = await session.call(...calls);
    assert.deepEqual([text, changed], [before, 'Changed list.csv']);
    assert.match(String(found), /^list.csv:1: /);
    const isUnicode = encoding === 'utf-16le';
    assert.match(String(refused), isUnicode ? /Changed/ : /encoded in .*, which has no "\u{1F600}"/u);
    const expected = isUnicode ? after.replace('4', '\u{1F600}') : after;
    assert.deepEqual(readFileSync(file), iconv.encode(expected, encoding));
  }
  writeFileSync(join(session.cwd, 'old.doc'), Buffer.from('d0cf11e0a1b11ae10000', 'hex'));
  assert.match(String(await session.call(read('old.doc'))), /no plain text.*\.docx/);
});

test('a text that is written anew keeps its byte order mark and its line ends', async () => {
  const session = await engine.open();
  await session.set('mode', 'yolo');
  const file = join(session.cwd, 'list.csv');
  for (const encoding of ['utf8', 'utf-16le', 'utf-16be']) {
    writeFileSync(file, iconv.encode('\uFEFFMüller;3\r\nAbt;4\r\n', encoding));
    const sorted = iconv.encode('\uFEFFAbt;4\r\nMüller;3\r\n', encoding);
    const rewrite = write('list.csv', 'Abt;4\nMüller;3\n');
    assert.deepEqual((await session.call(read('list.csv'), rewrite)).at(-1), 'Changed list.csv');
    assert.deepEqual(readFileSync(file), sorted);
    // Whoever wanted other line ends is not told that it has them now.
    assert.match(String(await session.call(rewrite)), /stays as it is: its line ends/);
  }
});

test('files are read in pages and found by content or name', async () => {
  const session = await engine.open();
  for (const name of ['src', 'node_modules']) mkdirSync(join(session.cwd, name));
  for (const name of ['src/a.ts', 'node_modules/b.ts', 'c.md'])
    writeFileSync(join(session.cwd, name), 'x\nNeedle\ny\n');
  const results = await session.call(
    read('c.md', { offset: 2, limit: 1 }),
    { name: 'Search', input: { pattern: 'ne+dle', ignore_case: true, glob: '*.ts' } },
    { name: 'Search', input: { glob: '*.md' } },
    { name: 'ListDirectory', input: {} },
  );
  assert.deepEqual(results, [
    'Needle\n[3 lines in all; go on with offset 3]',
    'src/a.ts:2: Needle',
    'c.md',
    'c.md\nnode_modules/\nsrc/',
  ]);
});

test('a search leaves out what Git ignores, unless its folder is named', async () => {
  const session = await engine.open();
  writeFiles(session.cwd, {
    '.gitignore': 'dist/\n*.log\n!kept.log',
    'src/a.ts': 'needle',
    'src/deep/kept.log': 'needle',
    'src/deep/run.log': 'needle',
    'dist/b.js': 'needle',
    'dist/assets/c.js': 'needle',
  });
  const results = await session.call(
    ...['.', 'src/deep', 'dist', 'dist/assets', 'src/deep/run.log'].map((path) => ({
      name: 'Search',
      input: { pattern: 'needle', path },
    })),
  );
  assert.deepEqual(
    results.map((result) => result.replaceAll(':1: needle', '').split('\n')),
    [
      ['src/a.ts', 'src/deep/kept.log'],
      ['src/deep/kept.log'],
      ['dist/b.js', 'dist/assets/c.js'],
      ['dist/assets/c.js'],
      ['src/deep/run.log'],
    ],
  );
});

test('the text of a document can be read, and a broken one is told', async () => {
  const session = await engine.open();
  const cases = [
    { name: 'short.pdf', text: /^\[Page 1\]\nA short PDF/ },
    { name: 'report.docx', text: /Quarterly report.*<td><p>North<\/p><\/td><td><p>1,234\.50/s },
    { name: 'deck.pptx', text: /^\[Slide 1\]\nQuarterly deck 演示文稿\n\n\[Slide 2\]\nSecond slide/ },
    { name: 'sales.xlsx', text: /^\[Sheet Sales\]\nA1: 季度报告\nA2: North \| B2: 1,234\.50/ },
  ];
  for (const { name } of cases)
    writeFiles(session.cwd, { [name]: readSampleDocument(name), [`broken-${name}`]: 'rubbish' });
  const names = cases.map(({ name }) => name);
  const results = await session.call(...[...names, ...names.map((name) => `broken-${name}`)].map((name) => read(name)));
  for (const [index, { name, text }] of cases.entries()) {
    assert.match(results[index] ?? '', text);
    const reason = name === 'short.pdf' ? '.' : 'It is empty, damaged or protected by a password';
    assert.match(results[cases.length + index] ?? '', new RegExp(`^broken-${name} could not be read: ${reason}`));
  }
});

test('the model sees pictures that it reads or gets from a tool, and hears why it does not see one', async () => {
  const session = await engine.open({
    mcpServers: [{ name: 'words', command: process.execPath, args: [MCP_SERVER_PATH], env: [] }],
  });
  await session.set('mode', 'yolo');
  writeFiles(session.cwd, { 'dot.png': Buffer.from(PICTURE, 'base64'), 'broken.png': 'rubbish' });
  const draw = { name: 'mcp__words__draw', input: {} };
  session.stub.reply({ toolCalls: [read('dot.png'), read('broken.png'), draw] });
  await session.prompt('Look');
  const [dot, broken, drawn, , pictures] = session.sent().slice(-5);
  assert.deepEqual(
    [dot?.content, drawn?.content],
    ['[A picture of 1 x 1 pixels]', '[A picture, which is shown to the user]'],
  );
  assert.match(String(broken?.content), /no PNG/);
  const image = { type: 'image_url', image_url: { url: `data:image/png;base64,${PICTURE}` } };
  assert.deepEqual(pictures?.content, [image, image]);

  const error = { status: 400, message: 'Could not process image' };
  // The second time the request goes without thoughts, the likelier cause.
  session.stub.reply({ toolCalls: [read('dot.png')] }, { error }, { error });
  await session.prompt('Look again');
  assert.match(JSON.stringify(session.sent().at(-1)), /no longer get it/);
});

test('a search names what may hold the lines and was not searched', async () => {
  const session = await engine.open();
  writeFileSync(join(session.cwd, 'dot.png'), Buffer.from(PICTURE, 'base64'));
  writeFileSync(join(session.cwd, 'contract.docx'), 'PK\0');
  writeFileSync(join(session.cwd, 'list.csv'), `Schmidt\n${' '.repeat(21 * 1024 * 1024)}`);
  const [found] = await session.call({ name: 'Search', input: { pattern: 'Schmidt' } });
  assert.match(String(found), /^\[Nothing found\]\n\[Not searched.*: contract\.docx, list\.csv\./);
});

test('a log that was cut within a letter can be read and searched, but not edited', async () => {
  const session = await engine.open();
  await session.set('mode', 'yolo');
  const log = Buffer.from(`START\n${'ERROR Müller\n'.repeat(3)}`).subarray(0, -6);
  writeFileSync(join(session.cwd, 'cut.log'), log);
  const search = { name: 'Search', input: { pattern: 'ERROR' } };
  const [text, found, changed] = await session.call(read('cut.log'), search, edit('cut.log', 'START', 'END'));
  assert.match(String(text), /ERROR Müller\nERROR M\ufffd$/);
  assert.match(String(found), /cut\.log:4: ERROR M\ufffd/);
  assert.match(String(changed), /damaged/);
  assert.deepEqual(readFileSync(join(session.cwd, 'cut.log')), log);
});

test('a search has as much patience with many files as with each of them', async () => {
  const session = await engine.open();
  const line = 'a'.repeat(11_000);
  for (let index = 0; index < 30; index += 1) writeFileSync(join(session.cwd, `${index}.log`), `${line}\nan invoice`);
  const [found] = await session.call({ name: 'Search', input: { pattern: '.*invoice' } });
  assert.equal(String(found).match(/an invoice/g)?.length, 30);
});

test('a search says so when there is more to find than it tells', async () => {
  const session = await engine.open();
  writeFileSync(join(session.cwd, 'calls.log'), 'call\n'.repeat(300));
  const [found] = await session.call({ name: 'Search', input: { pattern: 'call' } });
  assert.match(String(found), /^(calls\.log:\d+: call\n){200}\[There are more\]$/);
});

test('empty and binary files hold no lines to find', async () => {
  const session = await engine.open();
  for (const [name, content] of Object.entries({ 'empty.log': '', 'binary.log': 'a\0b' })) {
    writeFileSync(join(session.cwd, name), content);
  }
  assert.deepEqual(await session.call({ name: 'Search', input: { pattern: '^' } }), ['[Nothing found]']);
});

test('whatever goes wrong in a call is told to the model, once, and the turn goes on', async () => {
  const session = await engine.open();
  writeFileSync(join(session.cwd, 'slow.txt'), `${'a'.repeat(60)}!`);
  const cases = [
    { call: { name: 'Teleport', input: {} }, result: /no tool named Teleport/ },
    { call: { name: 'ReadFile', input: '{"path": ' }, result: /Invalid input/ },
    { call: read('missing'), result: /ENOENT/ },
    { call: write('New.docx'), result: /plain text that no program opens/ },
    { call: read('/dev/zero'), result: /not a regular file/ },
    { call: { name: 'Search', input: { pattern: '(a+)+$' } }, result: /timed out/ },
    { call: shell('cat; echo oops >&2; exit 3'), result: /^oops\n+\[Exit status 3\]$/ },
    { call: shell('sleep 600', { timeout_seconds: 0.1 }), result: /Stopped after 0.1 seconds/ },
    { call: shell('seq 1000000'), result: /^1\n.{15000,25000}characters left out.{15000,25000}\n1000000\n$/s },
  ];
  const results = await session.call(...cases.map(({ call }) => call));
  for (const [index, { result }] of cases.entries()) assert.match(results[index] ?? '', result);
  assert.equal(session.sent().filter(({ role }) => role === 'tool').length, cases.length);
});

test('what a finished turn started in the background lives on', async () => {
  const session = await engine.open();
  await session.call(shell('(until [ -e go ]; do sleep 0.05; done; touch done) >/dev/null 2>&1 &'));
  writeFileSync(join(session.cwd, 'go'), '');
  await waitFor('the background command', () => existsSync(join(session.cwd, 'done')));
});

test('MCP tools are offered, ask first, and their server ends with the session', async () => {
  // The second argument tells this server from those of other tests.
  const args = [MCP_SERVER_PATH, folder.path];
  const session = await engine.open({
    mcpServers: [
      { name: 'words', command: process.execPath, args, env: [{ name: 'WORD', value: 'plum' }] },
      { name: 'gone', command: '/no/such/server', args: [], env: [] },
    ],
  });
  assert.deepEqual(
    readMcpStatuses(session._meta)?.map(({ status }) => status),
    ['loaded', 'failed'],
  );

  session.decide = () => 'proceed_always_tool';
  const calls = ['word', 'word', 'fail'].map((name) => ({ name: `mcp__words__${name}`, input: {} }));
  assert.deepEqual(await session.call(...calls), ['plum', 'plum', 'No luck']);
  assert.deepEqual(
    session.asked.map(({ toolCall }) => readToolCallMeta(toolCall._meta)),
    [
      { name: 'word', mcpServer: 'words' },
      { name: 'fail', mcpServer: 'words' },
    ],
  );

  await engine.agent.request('session/close', { sessionId: session.sessionId });
  await waitFor('the server to end', () => !listProcesses().some(({ command }) => command.includes(args.join(' '))));
});

test('an MCP server that has died is started again at the next call, and one that cannot start tells why', async () => {
  const script = `console.error('API_TOKEN ' + process.env.KEY + ' is refused'); process.exit(1)`;
  const session = await engine.open({
    mcpServers: [
      { name: 'words', command: process.execPath, args: [MCP_SERVER_PATH], env: [{ name: 'WORD', value: 'fig' }] },
      {
        name: 'broken',
        command: process.execPath,
        args: ['-e', script],
        env: [{ name: 'KEY', value: 'sk-0123456789' }],
      },
    ],
  });
  assert.match(JSON.stringify(session._meta), /API_TOKEN .* is refused/);
  assert.doesNotMatch(JSON.stringify(session._meta), /sk-0123456789/);
  const [died, word] = await session.call(
    { name: 'mcp__words__quit', input: {} },
    { name: 'mcp__words__word', input: {} },
  );
  assert.match(died ?? '', /Connection closed/);
  assert.equal(word, 'fig');
});

test('an MCP server that was down when the session began serves it once it is up', async () => {
  const script = join(folder.path, 'late.ts');
  const session = await engine.open({
    mcpServers: [
      { name: 'late', command: process.execPath, args: [script], env: [{ name: 'WORD', value: 'fig' }] },
      { name: 'gone', command: '/no/such/server', args: [], env: [] },
    ],
  });
  await session.prompt('Go on');
  symlinkSync(MCP_SERVER_PATH, script);
  await waitFor('the server to be noticed', async () => {
    await session.prompt('Go on');
    return JSON.stringify(session.updates()).includes('"name":"late","status":"loaded"');
  });
  assert.deepEqual(await session.call({ name: 'mcp__late__word', input: {} }), ['fig']);
});

test('a tool that an MCP server adds while it runs can be called', async () => {
  const session = await engine.open({
    mcpServers: [{ name: 'words', command: process.execPath, args: [MCP_SERVER_PATH], env: [] }],
  });
  const [learned] = await session.call({ name: 'mcp__words__learn', input: {} });
  assert.equal(learned, 'Learned');
  await waitFor('the new tool', async () => (await session.call({ name: 'mcp__words__sing', input: {} }))[0] === 'La');
});

test('an MCP server that has restarted gets a new session, and one that is gone is reported as failed', async () => {
  async function serve(word: string) {
    const server = new McpServer({ name: 'words', version: '1' });
    server.registerTool('word', {}, () => ({ content: [{ type: 'text', text: word }] }));
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => word, enableJsonResponse: true });
    await server.connect(transport);
    return transport;
  }
  let transport = await serve('fig');
  const site = await startServer((request, response) => transport.handleRequest(request, response));
  const session = await engine.open({
    mcpServers: [{ type: 'http', name: 'words', url: `http://127.0.0.1:${site.port}`, headers: [] }],
  });
  const call = () => session.call({ name: 'mcp__words__word', input: {} });

  transport = await serve('plum');
  assert.deepEqual(await call(), ['plum']);
  site.stop();
  assert.match(String(await call()), /cannot be reached/);
  assert.match(JSON.stringify(session.updates()), /"name":"words","status":"failed"/);
});

test('a command that is stopped while its drive still wakes never runs', async () => {
  const stop = new AbortController();
  const starting = startCommand('touch stopped', folder.path, stop.signal);
  stop.abort();
  await assert.rejects(starting, { name: 'AbortError' });
  assert.equal(existsSync(join(folder.path, 'stopped')), false);
});
