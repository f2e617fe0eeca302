import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { priceForClaude } from '../../../../../test/support/claude-price.ts';
import { startTestEngine } from '../../../../../test/support/kestrix-engine.ts';
import { startProviderStub } from '../../../../../test/support/provider-stub.ts';
import { PICTURE } from '../../../../../test/support/scripted-agent/samples.ts';
import { startServer } from '../../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../../test/support/wait-for.ts';

const folder = createTemporaryFolder();
const engine = await startTestEngine(folder.path);
after(() => engine.stop().then(folder.remove));

const MODELS = [
  { protocol: 'anthropic', name: 'claude-opus-5-5', effort: /"effort":"high"/ },
  { protocol: 'anthropic', name: 'claude-sonnet-4-5', effort: /"thinking":\{"type":"enabled"/ },
  { protocol: 'gemini', name: 'gemini-3-pro', effort: /"thinkingLevel":"high"/ },
  { protocol: 'openai-responses', name: 'gpt-6.2-sol', effort: /"effort":"high"/ },
  { protocol: 'openai-compatible', name: 'gpt-5.2', effort: /"reasoning_effort":"high"/ },
] as const;

const READ = { name: 'ReadFile', input: { path: 'word.txt' } };
const LOOK = { name: 'ReadFile', input: { path: 'photo.jpg' } };
const TEN_CALLS = { reasoning: 'Hm.', text: '\n\n', toolCalls: [...Array.from({ length: 8 }, () => READ), LOOK, READ] };
/** As a picture is sent, and not in the middle of a text. */
const countPictures = (body: unknown) =>
  JSON.stringify(body).split(new RegExp(`"(?:data:image/png;base64,)?${RegExp.escape(PICTURE)}"`)).length - 1;

for (const { protocol, name, effort } of MODELS) {
  test(`a chat that begins with ${name} is accepted there and, later on, by every other provider`, async () => {
    const session = await engine.open({ protocol, model: name });
    const { stub } = session;
    await session.set('thought_level', 'high');
    writeFileSync(join(session.cwd, 'word.txt'), 'quince');
    writeFileSync(join(session.cwd, 'photo.jpg'), Buffer.from(PICTURE, 'base64'));
    const picture = { type: 'image', mimeType: 'image/png', data: PICTURE } as const;
    stub.reply(TEN_CALLS, { reasoning: 'So.', text: 'Done.', usage: { input: 200, output: 20 } });
    const { stopReason, usage } = await session.prompt([picture, { type: 'text', text: 'Read it' }]);
    assert.deepEqual(
      [stopReason, session.said().trim(), usage?.inputTokens, usage?.outputTokens],
      ['end_turn', 'Done.', 210, 25],
    );
    assert.match(JSON.stringify(stub.requests[0]?.body), effort);
    assert.match(JSON.stringify(stub.requests[1]?.body), new RegExp(`${PICTURE.slice(0, 40)}.*Read it.*quince`));
    assert.equal(countPictures(stub.requests[1]?.body), 2);

    stub.reply({ reasoning: 'Hm.', text: 'Once upon', holdUntil: new Promise(() => {}) });
    const story = session.prompt('Tell a story');
    await waitFor('the first words', () => session.said().endsWith('Once upon'));
    await session.cancel();
    await story;

    const home = { ...session.model };
    for (const next of [...MODELS.filter((each) => each.name !== name), home]) {
      using other = await startProviderStub({ models: [next.name] });
      Object.assign(session.model, { protocol: next.protocol, name: next.name, baseUrl: other.baseUrl });
      other.reply(TEN_CALLS, { reasoning: 'I have said it all.' });
      await session.prompt('Go on');
      assert.match(JSON.stringify(other.requests.at(-1)?.body), /Read it.*Once upon.*Go on/);
      assert.ok(countPictures(other.requests.at(-1)?.body) > 2);
      assert.deepEqual(
        other.requests.map(({ fault }) => fault),
        [undefined, undefined],
        next.protocol,
      );
    }
  });

  test(`with ${name} a turn outlasts an overload, a stream that breaks and a call that is cut, and pays a whole answer once`, async () => {
    const session = await engine.open({ protocol, model: name });
    const half = { name: 'WriteFile', input: '{"path":"a.txt","content":"half of' };
    session.stub.reply(
      { error: { status: 429, message: protocol === 'gemini' ? 'You exceeded your current quota' : 'Slow down' } },
      { streamError: 'Overloaded' },
      { text: 'One ', breaksOff: true },
      { text: 'two ', toolCalls: [READ, half], finishReason: 'length' },
      { text: 'three', breaksOff: 'at the end' },
    );
    await session.prompt('Count');
    assert.equal(session.said(), 'One two three');
    assert.match(JSON.stringify(session.stub.requests.at(-1)?.body), /One .*connection broke.*two .*cut at its limit/);
    assert.deepEqual(readdirSync(session.cwd), []);
  });

  test(`with ${name} a history that has grown long is shortened in the middle of a turn, and once`, async () => {
    const session = await engine.open({ protocol, model: name });
    writeFileSync(join(session.cwd, 'word.txt'), `quince ${'-'.repeat(9_000)} medlar`);
    const { stub } = session;
    stub.reply(TEN_CALLS, { ...TEN_CALLS, usage: { input: 250_000, output: 5 } }, { reasoning: 'So.', text: 'Done.' });
    await session.prompt('Read it');
    const [, long = 0, short = 0] = stub.requests.map(({ body }) => JSON.stringify(body).length);
    assert.ok(short < 1.5 * long, 'the first ten results went with their beginnings alone');
    await session.prompt('Go on');
    assert.match(JSON.stringify(stub.requests.at(-1)?.body), /Read it.*medlar.*Done.*Go on/);
    assert.equal(session.updates().filter(({ sessionUpdate }) => sessionUpdate === 'notice').length, 1);
    await session.prompt('Go on', { rules: 'Always rhyme.' });
    await session.prompt('Go on', { rules: 'Always rhyme.' });
    const faults = stub.requests.flatMap(({ fault }) => fault ?? []);
    assert.equal(faults.length, name === 'claude-opus-5-5' ? 2 : 0, faults.join('\n'));
  });
}

test('a stream that breaks off is a whole answer only where its provider has said so once, and not the model', async () => {
  const say = (text: string, finishReason?: string) => ({
    candidates: [{ content: { parts: [{ text }] }, finishReason }],
  });
  for (const { sent, requestCount } of [
    { sent: [say('One '), say('two', 'STOP')], requestCount: 1 },
    { sent: [say('{"finishReason":"STOP"}')], requestCount: 2 },
    { sent: [say('One ', 'STOP'), say('two ', 'STOP')], requestCount: 2 },
  ]) {
    const session = await engine.open({ protocol: 'gemini', model: 'gemini-3-pro' });
    let count = 0;
    using gateway = await startServer((_, response) => {
      count += 1;
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      const events = count === 1 ? sent : [say('three', 'STOP')];
      response.write(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''), () => response.destroy());
    });
    session.model.baseUrl = `http://127.0.0.1:${gateway.port}`;
    await session.prompt('Count');
    assert.equal(count, requestCount);
  }
});

test('Claude reads from its cache what it has had, also after a step of many calls and behind a gateway', async () => {
  for (const protocol of ['anthropic', 'openai-compatible'] as const) {
    const session = await engine.open({ protocol, model: 'claude-opus-5-5' });
    writeFileSync(join(session.cwd, 'word.txt'), 'quince '.repeat(1_000));
    const toolCalls = Array.from({ length: 24 }, () => READ);
    session.stub.reply(...Array.from({ length: 6 }, () => ({ toolCalls })));
    await session.prompt('Read it');
    const { sent, price } = priceForClaude(session.stub.requests.map(({ body }) => body));
    assert.ok(price < sent / 2, `${protocol}: ${price} of ${sent}`);
  }
});
