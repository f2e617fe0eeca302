import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { listFilesHolding } from '../../../../test/support/files-holding.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ConfirmationRemoved } from '../../../common/records/confirmation.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());
const chat = await backend.openChat();

const waitForRemoval = (id: string) =>
  backend.socket.waitForEvent<ConfirmationRemoved>('confirmation.remove', (removed) => removed.id === id);

for (const [index, { data, isAllowed }] of [
  { data: 'allow', isAllowed: true },
  { data: { value: 'always' }, isAllowed: true },
  { data: 'proceed_once', isAllowed: true },
  { data: { value: 'reject' }, isAllowed: false },
  { data: 'cancel', isAllowed: false },
  { data: { elicitation: { action: 'decline' } }, isAllowed: false },
].entries()) {
  test(`the agent waits, and after ${JSON.stringify(data)} it ${isAllowed ? 'writes' : 'does not write'}`, async () => {
    const file = join(chat.workspace, `${index}.txt`);
    const sent = await chat.send(`write ${index}.txt pear`);
    const request = await chat.waitForRequest();
    assert.partialDeepStrictEqual(request, {
      title: `Write ${index}.txt`,
      options: [{ label: 'messages.permissionAction.allow_once', value: 'allow' }],
    });
    assert.partialDeepStrictEqual((await chat.read()).runtime, {
      state: 'waiting_confirmation',
      pending_confirmations: 1,
    });
    assert.equal(existsSync(file), false);

    await chat.confirm(request, data);
    await waitForRemoval(request.call_id);
    await assert.rejects(chat.confirm(request, data), { status: 404 });
    await chat.outcomeOf(sent);
    assert.equal(chat.framesOf('acp_permission', sent.turn_id)[0]?.data.tool_call.tool_call_id, request.call_id);
    assert.equal(existsSync(file) && readFileSync(file, 'utf8'), isAllowed && 'pear');
    const step = (await chat.rows()).findLast(({ type }) => type === 'acp_tool_call');
    const refused = { status: 'failed', is_cancelled: true } as const;
    assert.partialDeepStrictEqual(step?.content, {
      update: { ...(isAllowed ? { status: 'completed' } : refused), content: [{ type: 'diff', new_text: 'pear' }] },
    });
  });
}

for (const { flags, name } of [
  { flags: ['--steering', '--ends-when-refused'], name: 'that ends its turn for it' },
  { flags: ['--steering'], name: 'that takes messages in mid-turn' },
  { flags: [], name: 'that takes none' },
]) {
  test(`what to do instead of a refused step reaches an agent ${name}`, async () => {
    const corrected = await backend.openChat({ flags });
    const sent = await corrected.send('write a.txt pear ; wait 500');
    await corrected.confirm(await corrected.waitForRequest(), { value: 'cancel', reason: 'say Quince' });
    // A window that took the chat for idle would send what waits in its Draft box, and a bot's user would get what was
    // said of the refusal for the answer.
    const { state, runtime } = await corrected.outcomeOf(sent);
    assert.deepEqual([state, runtime.is_processing], ['stopped', true]);
    await waitFor('the answer', async () => JSON.stringify(await corrected.rows()).includes('"Quince"'));
    assert.equal(existsSync(join(corrected.workspace, 'a.txt')), false);
  });
}

for (const before of ['one', undefined]) {
  test(`what is saved while a request waits needs a yes of its own${before ? '' : ', also in a new file'}`, async () => {
    const name = `${before ?? 'new'}.txt`;
    const file = join(chat.workspace, name);
    if (before) writeFileSync(file, before);
    const sent = await chat.send(`write ${name} pear`);
    const request = await chat.waitForRequest();
    writeFileSync(file, 'mine');
    await chat.confirm(request, 'always');
    const again = await chat.waitForRequest();
    assert.equal(readFileSync(file, 'utf8'), 'mine');
    assert.partialDeepStrictEqual(again.file_changes, [{ file_name: file, notes: ['changedSince'] }]);
    await chat.confirm(again, 'allow');
    await chat.outcomeOf(sent);
    assert.equal(readFileSync(file, 'utf8'), 'pear');
  });
}

for (const command of ['write', 'replace']) {
  test(`"${command}" shows the lines that go with an old file, though the agent names only the new text`, async () => {
    const file = join(chat.workspace, `${command}.txt`);
    writeFileSync(file, 'one\ntwo\n');
    const sent = await chat.send(`${command} ${command}.txt pear`);
    if (command === 'write') {
      const request = await chat.waitForRequest();
      assert.match(request.file_changes?.[0]?.file_diff ?? '', /-one\n-two\n\+pear/);
      await chat.confirm(request, 'allow');
    }
    await chat.outcomeOf(sent);
    assert.equal(readFileSync(file, 'utf8'), 'pear');
    const card = (await chat.rows()).findLast(({ type }) => type === 'acp_tool_call');
    assert.match(JSON.stringify(card?.content), /"old_text":"one\\ntwo\\n"/);
  });
}

for (const place of ['workspace', 'attached folder']) {
  test(`what was allowed does not bring back the ${place} that was moved away meanwhile`, async () => {
    const moving = await backend.openChat();
    const folder = place === 'workspace' ? moving.workspace : `${moving.workspace}-attached`;
    if (folder !== moving.workspace) {
      mkdirSync(folder);
      const { project_id } = await moving.read();
      await backend.call('POST', `/api/projects/${project_id}/folders`, { uri: pathToFileURL(folder).href });
    }
    const sent = await moving.send(`write ${relative(moving.workspace, folder) || '.'}/src/late.txt pear`);
    const request = await moving.waitForRequest();
    renameSync(folder, `${folder}-moved`);
    await moving.confirm(request, 'allow');
    await moving.outcomeOf(sent);
    assert.equal(existsSync(folder), false);
  });
}

test('a wrong or foreign answer leaves the request open; stop withdraws it and stores no card', async () => {
  const sent = await chat.send('write never.txt pear');
  const request = await chat.waitForRequest();
  await assert.rejects(chat.confirm(request, 'perhaps'), { status: 400 });
  await assert.rejects((await backend.openChat()).confirm(request, 'allow'), { status: 404 });

  await chat.call('POST', '/cancel', sent);
  await waitForRemoval(request.call_id);
  assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
  assert.equal(existsSync(join(chat.workspace, 'never.txt')), false);
  assert.partialDeepStrictEqual((await chat.rows()).at(-1)?.content, { update: { status: 'failed' } });
});

const answers = (...labels: string[][]) => ({ answers: labels.map((chosen) => ({ question: '?', labels: chosen })) });

for (const { name, body, expected } of [
  { name: 'choices', body: answers(['Blue'], ['S', 'L']), expected: { colour: 'blue', sizes: ['S', 'L'] } },
  { name: 'free text', body: answers(['teal'], ['M']), expected: { colour_other: 'teal', sizes: ['M'] } },
  { name: 'a refusal', body: { decline: true }, expected: undefined },
]) {
  test(`questions are answered with ${name}`, async () => {
    const sent = await chat.send('ask');
    const { id, questions } = await chat.waitForRequest();
    assert.partialDeepStrictEqual(questions, [{ question: 'Which colour?', is_other: true }, { multi_select: true }]);
    await chat.call('POST', `/asks/${id}/answer`, body);
    const heard = JSON.parse((await chat.outcomeOf(sent)).text);
    assert.deepEqual(heard, expected ? { action: 'accept', content: expected } : { action: 'decline' });
  });
}

test('a form is filled in', async () => {
  const sent = await chat.send('form');
  const request = await chat.waitForRequest();
  assert.partialDeepStrictEqual(request.raw_input, { mode: 'form', requested_schema: { required: ['name'] } });
  const elicitation = { action: 'accept', content: { name: 'Ada', age: 36 } };
  await chat.confirm(request, { elicitation });
  assert.deepEqual(JSON.parse((await chat.outcomeOf(sent)).text), elicitation);
});

test('a secret answer reaches the agent and is written nowhere', async () => {
  const secret = 'xyzzy-plugh';
  const sent = await chat.send('secret');
  const { id, questions } = await chat.waitForRequest();
  assert.equal(questions?.[0]?.is_secret, true);
  await chat.call('POST', `/asks/${id}/answer`, answers([secret]));
  assert.equal((await chat.outcomeOf(sent)).text, 'The token has 11 characters.');

  assert.deepEqual(listFilesHolding(backend.dataDir, secret), []);
  assert.ok(![backend.getOutput(), JSON.stringify(backend.socket.frames)].join().includes(secret));
});
