/*
 * Drives chats with a scripted agent through a running backend and checks what a client would get:
 * frames, stored rows, runtime state and the listing of agents. One backend is started before the
 * tests are registered and stopped after the last, so tests share it but open their own chats or
 * register their own agents. A prompt is a small script with steps split by " ; ", and `talk`
 * gives the outcome of its turn, while `send` leaves the turn open so that a test can answer a
 * request first. Many tests restart the runtime to tell what is stored from what only the process
 * knew.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { PICTURE } from '../../../../test/support/scripted-agent/samples.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import {
  findAssistantOf,
  registerScriptedAgent,
  SCRIPTED_AGENT,
} from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { AssistantDetail } from '../../../common/records/assistant.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import { findModeOption } from '../../data/agents/modes.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());

// The step after "later" runs once the prompted turn has given its outcome, so the request for
// late.txt belongs to no message of the person.
test('what an agent does after its turn is a turn of its own: it asks, is stored, and ends', async () => {
  const chat = await backend.openChat();
  const first = await chat.talk('say Started ; later write late.txt pear');
  const request = await chat.waitForRequest();
  assert.match(request.file_changes?.[0]?.file_diff ?? '', /\+pear/);
  const { runtime } = await chat.read();
  // The write must not be added to the finished turn, so the runtime has to name another one by
  // the time the request is open.
  assert.notEqual(runtime?.turn_id, first.turn_id);

  await chat.confirm(request, 'allow');
  const { state, text } = await chat.outcomeOf({ turn_id: runtime?.turn_id ?? '' });
  assert.deepEqual([state, text], ['ai_waiting_input', 'I wrote late.txt.']);
  // In order: the prompt, "Started", the write, and the closing text. A row missing here would be
  // lost when the chat is opened again.
  assert.deepEqual(
    (await chat.rows()).map(({ type }) => type),
    ['text', 'text', 'acp_tool_call', 'text'],
  );
  // A turn that the agent began must also let go of the chat, or this prompt would not get its own
  // answer.
  assert.equal((await chat.talk('say Next')).text, 'Next');
});

test('Codex on a goal is at work while it thinks, and no longer when only its server runs on', async () => {
  const chat = await backend.openChat();
  await chat.talk('say Set ; later goal 5500');
  const turn_id = await waitFor('the turn', async () => (await chat.read()).runtime?.turn_id);
  // The turn is there before it has any text, so the chat counts as busy from the thinking alone.
  assert.equal(chat.textOf(turn_id), '');
  assert.equal((await chat.outcomeOf({ turn_id })).text, 'Reported.');
  // The turn began without a prompt and was silent at first, yet neither may lead to a tip.
  assert.deepEqual(chat.framesOf('tips'), []);
});

test('a turn of Codex whose provider failed for good has failed, and a command after it has not', async () => {
  const chat = await backend.openChat();
  assert.equal((await chat.talk('outage')).state, 'error');
  // The failure belongs to the one turn: the next must end in the ordinary waiting state, even
  // though the command gives no text that would prove success.
  assert.equal((await chat.talk('/nothing')).state, 'ai_waiting_input');
});

test('a command that works and answers nothing is done, and a question without an answer is not', async () => {
  const chat = await backend.openChat();
  await chat.talk('/nothing');
  await chat.talk('nothing');
  // Both prompts come back without text, and only the slash tells them apart. Comparing the whole
  // list also fixes the order and rules out a second tip for either.
  assert.deepEqual(
    chat.framesOf('tips').map(({ data }) => data.code),
    ['COMMAND_DONE', 'ACP_EMPTY_TURN'],
  );
});

test('a chat whose agent has deleted its session says so once', async () => {
  const chat = await backend.openChat();
  await chat.talk('remember quince');
  // The agent keeps what it remembers in this folder of the workspace. The restart that follows
  // matters, since a process that still runs would not have to load its session again.
  rmSync(join(chat.workspace, '.scripted-agent'), { recursive: true });
  await chat.call('POST', '/runtime/restart');
  assert.equal((await chat.talk('recall')).text, 'I remember: ');
  // A second turn in the replacement session, which would bring a second SESSION_FORGOTTEN if the
  // loss were noted anew each time.
  await chat.talk('say Hi');
  assert.deepEqual(
    chat.framesOf('tips').map(({ data }) => data.code),
    ['SESSION_FORGOTTEN'],
  );
});

test('Stop ends work that no prompt began, and refuses its request', async () => {
  const chat = await backend.openChat();
  await chat.talk('say Started ; later write late.txt pear');
  await chat.waitForRequest();
  // No `send` returned an id for this turn, so it is read from the runtime, and only after the
  // request is there, when the turn surely has begun.
  const turn = { turn_id: (await chat.read()).runtime?.turn_id ?? '' };
  await chat.call('POST', '/cancel', turn);
  assert.equal((await chat.outcomeOf(turn)).state, 'stopped');
  // The state alone would not show that the open request was refused; the file would exist if the
  // write had gone through.
  assert.equal(existsSync(join(chat.workspace, 'late.txt')), false);
});

test("a mode chosen in one chat does not become the agent's own", async () => {
  const { agent, assistant } = await registerScriptedAgent(backend);
  const chat = await backend.openChat({ assistantId: assistant.id, overrides: { model: 'large' } });
  await chat.talk('say Hi');
  await chat.call('PUT', '/config-options/mode', { value: 'yolo' });
  await chat.call('POST', '/runtime/restart');

  // The chat ran with "large" and "yolo" and was restarted with them, but the listing is for new
  // chats and has to keep "default" and "small".
  const listed = (await backend.call<ManagedAgent[]>('GET', '/api/agents/management')).find(
    ({ id }) => id === agent.id,
  );
  assert.partialDeepStrictEqual(listed?.config_options, [{ current_value: 'default' }, { current_value: 'small' }]);
});

test('an agent that tells its options only after a change has the chosen mode beside the chosen model', async () => {
  // "yolo" stands first, so "default" in the answers below proves that the mode was really set and
  // is not just where the agent began.
  const { assistant } = await registerScriptedAgent(backend, ['--tells-late', '--modes=yolo,default']);
  const overrides = { model: 'large', permission: 'default' };
  const chat = await backend.openChat({ assistantId: assistant.id, overrides });
  assert.match((await chat.talk('options')).text, /mode=default model=large/);
  // The new process again tells nothing until something changes, so both choices have to be
  // applied a second time.
  await chat.call('POST', '/runtime/restart');
  assert.match((await chat.talk('options')).text, /mode=default model=large/);
});

test('a chosen model that the agent no longer offers is told once, with the one in its place', async () => {
  const { assistant } = await registerScriptedAgent(backend);
  const chat = await backend.openChat({ assistantId: assistant.id, overrides: { model: 'withdrawn' } });
  await chat.call('POST', '/runtime/ensure');
  await chat.call('POST', '/runtime/restart');
  // Both calls above start the agent and both meet the missing model, but only one tip may come of
  // it. It holds the id that was chosen and the display name of the one used.
  const told = chat.framesOf('tips').map(({ data }) => data.params);
  assert.deepEqual(told, [{ model: 'withdrawn', used: 'Small' }]);
  // Nobody has chosen the other model for the next chat.
  const { preferences } = await backend.call<AssistantDetail>('GET', `/api/assistants/${assistant.id}`);
  assert.equal(preferences.last_model_id, 'withdrawn');
});

test('a chosen mode that the agent does not offer is told once, with the one in its place', async () => {
  const chat = await backend.openChat({ overrides: { permission: 'read-only' } });
  await chat.call('POST', '/runtime/ensure');
  await chat.call('POST', '/runtime/restart');
  const told = chat.framesOf('tips').map(({ data }) => data.params);
  // As with the model: two starts, one tip, with the id of the wish and the name of the mode in
  // its place.
  assert.deepEqual(told, [{ mode: 'read-only', used: 'Default' }]);
});

// `wish` is the permission chosen for the chat, `session_mode` one stored in it later. The stored
// one wins over "read-only" in the fifth row, but not over "auto" in the second, which still gives
// "workspace-write". Only "acceptEdits" is replaced with a tip.
for (const { wish, session_mode, mode, tips } of [
  { wish: 'auto', mode: 'workspace-write', tips: 0 },
  { wish: 'auto', session_mode: 'agent', mode: 'workspace-write', tips: 0 },
  { wish: 'acceptEdits', mode: 'workspace-write', tips: 1 },
  { wish: 'full-access', mode: 'agent-full-access', tips: 0 },
  { wish: 'read-only', session_mode: 'agent', mode: 'agent', tips: 0 },
  { wish: 'agent', mode: 'agent', tips: 0 },
  { wish: 'default', mode: 'workspace-write', tips: 0 },
]) {
  test(`Codex starts in "${mode}" for who chose "${wish}"${session_mode ? ` and was then in "${session_mode}"` : ''}`, async () => {
    // "agent" is first, so a start in "workspace-write" is a choice of the backend and not the
    // agent's own beginning.
    const flags = ['--modes=agent,read-only,workspace-write,agent-full-access'];
    const chat = await backend.openChat({ flags, overrides: { permission: wish } });
    // Stored before the first prompt, so that the agent finds it at its start.
    if (session_mode) await chat.call('PATCH', '', { extra: { session_mode }, merge_extra: true });
    // The space at the end is needed: without it "mode=agent" would also match
    // "mode=agent-full-access".
    assert.match((await chat.talk('options')).text, new RegExp(`mode=${mode} `));
    assert.equal(chat.framesOf('tips').length, tips);
  });
}

// Each begins by itself in the first of its modes.
for (const { name, modes, first } of [
  { name: 'Claude', modes: 'auto,default,acceptEdits', first: 'default' },
  { name: 'a Claude that has read a mode in the folder', modes: 'acceptEdits,default,auto', first: 'default' },
  { name: 'Droid', modes: 'auto-high,normal,spec', first: 'normal' },
  { name: 'a Droid whose model judges the risk', modes: 'auto-medium,normal,spec', first: 'normal' },
  { name: 'an agent whose plain mode has another name', modes: 'agent,plan,yolo', first: 'agent' },
]) {
  // `first` differs from the head of the list where that head would ask less:
  // "auto,default,acceptEdits" must begin in "default". In the last row no mode is known as the
  // plain one, and "agent" stays.
  test(`the first chat with ${name} asks, the home page offers the same, and who chooses another mode keeps it`, async () => {
    const { agent, assistant } = await registerScriptedAgent(backend, [`--modes=${modes}`]);
    const chat = await backend.openChat({ assistantId: assistant.id });
    // Asks the agent itself through a prompt, so this is the mode in force and not what the
    // backend believes.
    const readMode = async () => /mode=(\S+)/.exec((await chat.talk('options')).text)?.[1];
    assert.equal(await readMode(), first);
    const listed = await backend.call<ManagedAgent[]>('GET', '/api/agents/management');
    // The listing feeds the choice for the next chat, so it must name the mode a chat really
    // starts in.
    assert.equal(findModeOption(listed.find(({ id }) => id === agent.id)?.config_options)?.current_value, first);

    // This includes the mode passed over at the start. "auto" is not taken by default, but once
    // chosen it must survive a restart, where the rule for first chats could set it back.
    for (const chosen of modes.split(',')) {
      await chat.call('PUT', '/config-options/mode', { value: chosen });
      await chat.call('POST', '/runtime/restart');
      assert.equal(await readMode(), chosen);
    }
  });
}

test('a connection test gives the home page no mode of Codex in which a model decides', async () => {
  const { agent } = await registerScriptedAgent(backend, ['--modes=agent,read-only,workspace-write']);
  // No chat is opened in this test, so the options listed below come from the health check alone.
  // The agent begins in "agent", the first of its modes, yet "workspace-write" is listed.
  await backend.call('POST', `/api/agents/${agent.id}/health-check`);
  const listed = (await backend.call<ManagedAgent[]>('GET', '/api/agents/management')).find(
    ({ id }) => id === agent.id,
  );
  assert.partialDeepStrictEqual(listed?.config_options, [{ current_value: 'workspace-write' }]);
});

for (const { flags, end } of [
  { flags: [], end: 'session_active' },
  { flags: ['--signed-out'], end: 'error' },
]) {
  test(`a start shows "connecting" and then "${end}" in one row`, async () => {
    const chat = await backend.openChat({ flags });
    // The call may be rejected for the agent that is signed out. Its result is ignored here
    // because the frames tell the end in both cases.
    await Promise.allSettled([chat.call('POST', '/runtime/ensure')]);
    await waitFor('both frames', () => chat.framesOf('agent_status').length === 2);
    const [first, last] = chat.framesOf('agent_status');
    // The same `msg_id` makes the second status take the place of the first instead of adding a
    // row.
    assert.deepEqual([first?.data.status, last?.data.status, last?.msg_id], ['connecting', end, first?.msg_id]);
  });
}

// A chat, a change of mode and a connection test all succeed in reaching this agent, and each
// could be taken for proof that it is online. What it says about its sign-in has to outweigh them.
test('an agent that opens sessions but says that it is signed out is never listed as online', async () => {
  const { agent, assistant } = await registerScriptedAgent(backend, ['--tells-signed-out']);
  const signedOut = { status: 'offline', last_failure: { code: 'auth_required' } };
  const readListed = async () =>
    (await backend.call<ManagedAgent[]>('GET', '/api/agents/management')).find(({ id }) => id === agent.id);
  const chat = await backend.openChat({ assistantId: assistant.id });
  await chat.talk('say Hi');
  await chat.call('PUT', '/config-options/mode', { value: 'yolo' });
  assert.partialDeepStrictEqual(await readListed(), signedOut);
  await backend.call('POST', `/api/agents/${agent.id}/health-check`);
  assert.partialDeepStrictEqual(await readListed(), signedOut);
});

/** A custom agent whose program is called like one that we know. */
async function registerNamesake(folder: string, program: string, ...flags: string[]): Promise<string> {
  // Behind the link runs the scripted agent, while the backend sees a command with the known file
  // name. So what it does for that program can be tested without having it installed. The caller's
  // folder must last as long as the agent may be started.
  const command = join(folder, program);
  symlinkSync(SCRIPTED_AGENT.command, command);
  const draft = { name: program, command, args: [...SCRIPTED_AGENT.args, ...flags] };
  const agent = await backend.call<ManagedAgent>('POST', '/api/agents/custom', draft);
  return (await findAssistantOf(backend, agent.id)).id;
}

test('Claude goes on from where its context was cleared, also once its process was ended', async () => {
  // `using` disposes of the folder when the block ends, also after a failed assertion. It must not
  // go earlier, because the restart below starts the program through the link in it again.
  using folder = createTemporaryFolder();
  const assistantId = await registerNamesake(folder.path, 'claude-agent-acp');
  const chat = await backend.openChat({ assistantId });
  await chat.talk('remember quince');
  await chat.talk('/clear');
  await chat.talk('remember pear');
  // The new process has to load a session again. If it took the one from before "/clear", "quince"
  // would come back along with "pear".
  await chat.call('POST', '/runtime/restart');
  assert.equal((await chat.talk('recall')).text, 'I remember: pear');
  assert.doesNotMatch((await chat.talk('context')).text, /quince/);
});

// The parts are compared as numbers. As text, "2.9.0" would sort after "2.13.7" and "2.100.0"
// before it, and both remarks would be swapped. A version without numbers, such as "nightly",
// cannot be placed and brings no remark.
for (const { version, codes } of [
  { version: '2.9.0', codes: ['CLI_VERSION_OLDER'] },
  { version: '2.13.7', codes: [] },
  { version: '2.100.0', codes: ['CLI_VERSION_NEWER'] },
  { version: 'nightly', codes: [] },
]) {
  test(`a known program in version ${version} is remarked on ${codes.length > 0 ? 'once' : 'never'}`, async () => {
    using folder = createTemporaryFolder();
    const assistantId = await registerNamesake(folder.path, 'codex-acp', `--release=${version}`);
    // Two chats with one assistant, whose tips are put together below: one code in all means that
    // the second chat does not repeat the remark.
    const chats = [await backend.openChat({ assistantId }), await backend.openChat({ assistantId })];
    for (const chat of chats) await chat.talk('say Hi');
    assert.deepEqual(
      chats.flatMap((chat) => chat.framesOf('tips')).map(({ data }) => data.code),
      codes,
    );
  });
}

for (const chosen of ['default', 'plan']) {
  test(`in the mode "${chosen}", one that Gemini tells as a piece of its reply counts after a "yes", for that session, and not when its model writes the same`, async () => {
    const chat = await backend.openChat();
    // Looks at the newest frame only, since older ones tell earlier modes. Its data is either the
    // list of options itself or an object that holds the list.
    const findMode = () => {
      const data = chat.framesOf('acp_config_option').at(-1)?.data ?? [];
      return findModeOption(Array.isArray(data) ? data : data.config_options)?.current_value;
    };
    const text = '[MODE_UPDATE] yolo';
    // Here the model writes the marker as ordinary reply text with no request before it. It is
    // left out of the answer, but the mode must stay "default".
    assert.equal((await chat.talk(`say ${text} ; say Hello`)).text, 'Hello');
    assert.equal(findMode(), 'default');
    await chat.call('PUT', '/config-options/mode', { value: chosen });

    // The same text as above, but sent right after a request was answered with a lasting "yes".
    // That order is what makes it count as a change of mode.
    const recording = {
      request: {
        toolCall: { toolCallId: 'c' },
        options: [{ optionId: 'always', name: 'Always', kind: 'allow_always' }],
      },
      answered: [{ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }],
    };
    // `send` and not `talk`: the turn cannot end before the request in it is confirmed.
    const sent = await chat.send(`replay ${JSON.stringify(recording)}`);
    await chat.confirm(await chat.waitForRequest(), 'always');
    assert.doesNotMatch((await chat.outcomeOf(sent)).text, /MODE_UPDATE/);
    assert.equal(findMode(), 'yolo');
    await chat.call('POST', '/runtime/restart');
    await chat.talk('say Hi');
    // The change held for that session alone. The new one is in "default" in both runs, also where
    // "plan" was chosen before.
    assert.equal(findMode(), 'default');
  });
}

// The person chooses "yolo", then the agent reports "plan", asks, and reports "yolo" after the
// answer. The stored mode must come out as the person left it, though two reports of the agent
// passed in between.
test('the mode that the person has chosen outlives a plan which the agent has begun by itself', async () => {
  const chat = await backend.openChat();
  await chat.call('PUT', '/config-options/mode', { value: 'yolo' });
  const toMode = (currentModeId: string) => [{ sessionUpdate: 'current_mode_update', currentModeId }];
  const recording = {
    before: toMode('plan'),
    request: { toolCall: { toolCallId: 'c' }, options: [{ optionId: 'yolo', name: 'Yes', kind: 'allow_always' }] },
    answered: toMode('yolo'),
  };
  const sent = await chat.send(`replay ${JSON.stringify(recording)}`);
  await chat.confirm(await chat.waitForRequest(), 'yolo');
  await chat.outcomeOf(sent);
  assert.equal((await chat.read()).extra.session_mode, 'yolo');
});

for (const [agent, command, detail] of [
  ['Codex', 'reconnect', 'stream closed'],
  ['Claude', 'retry', '529 overloaded'],
]) {
  test(`${agent}’s further attempts at its provider become one tip for each request`, async () => {
    const chat = await backend.openChat();
    // The numbers are attempts: 1 and 2 belong to one request, and the count falling back to 1
    // marks the next. The turn stays open through "wait", so the test watches the frames instead
    // of waiting for an outcome.
    await chat.send(`${command} 1 ; ${command} 2 ; ${command} 1 ; wait`);
    const listTips = () =>
      chat.framesOf('tips').flatMap(({ data, hidden }) => (data.code === 'CODEX_RETRYING' && !hidden ? data : []));
    await waitFor('three tips', () => listTips().length === 3);
    const [first, second, next] = listTips();
    // The second tip carries the key of the first and so replaces it, now with two attempts. The
    // third needs a key of its own, or it would wipe out what was told of the earlier request.
    assert.partialDeepStrictEqual(second, {
      supersedes_key: first?.supersedes_key,
      params: { detail, attempts: 2 },
    });
    assert.notEqual(next?.supersedes_key, first?.supersedes_key);
  });
}

test('an agent names its conversation, but not after a later message', async () => {
  const chat = await backend.openChat();
  const nameAfter = async (script: string) => {
    await chat.talk(script);
    return (await chat.read()).name;
  };
  assert.equal(await nameAfter('title Pears'), 'Pears');
  assert.equal(await nameAfter('say Thanks'), 'Pears');
  // The title offered here is "say Thanks", word for word the message before it, so the name stays
  // "Pears". "Plums" repeats no message and is taken.
  assert.equal(await nameAfter('title say Thanks'), 'Pears');
  assert.equal(await nameAfter('title Plums'), 'Plums');
});

for (const { details, code } of [
  { details: '401 Invalid API key', code: 'USER_AGENT_AUTH_REQUIRED' },
  { details: 'Could not load the default credentials.', code: 'USER_AGENT_AUTH_REQUIRED' },
  { details: 'ENOSPC: no space left on device', code: 'KESTUI_DISK_FULL' },
  { details: 'EROFS: read-only file system, open', code: 'KESTUI_DISK_NOT_WRITABLE' },
  { details: 'Line 4012 of the settings is wrong', code: 'UNKNOWN_UPSTREAM_ERROR' },
  { details: 'Credit balance is too low', code: 'USER_LLM_PROVIDER_BILLING_REQUIRED' },
  { details: 'You’ve hit your usage limit. Try again at 9:13 AM.', code: 'USER_LLM_PROVIDER_RATE_LIMITED' },
  { details: '{"errorKind":"server_error"}', code: 'USER_LLM_PROVIDER_GATEWAY_ERROR' },
  { details: 'The Claude Agent process exited unexpectedly.', code: 'USER_AGENT_DISCONNECTED' },
  { details: 'This Claude Code (version 2.1.318) is too old', code: 'USER_AGENT_OUTDATED' },
]) {
  test(`an "Internal error" because of "${details}" is told as ${code}`, async () => {
    const { error } = await (await backend.openChat()).talk(`fail -32603 ${details}`);
    // The original wording is kept as `detail` beside the code, so a cause that was not recognised
    // can still be read.
    assert.partialDeepStrictEqual(error, { code, detail: details });
    assert.notEqual(error?.message, 'Internal error');
  });
}

test("a tool's picture becomes a file that goes with its folder's last chat, and a raw output becomes text", async () => {
  using folder = createTemporaryFolder();
  const extra = { workspace: folder.path };
  // Three chats share one workspace, and the picture made in the first has to outlast its siblings
  // one by one.
  const [chat, second, third] = [
    await backend.openChat({ extra }),
    await backend.openChat({ extra }),
    await backend.openChat({ extra }),
  ];
  await chat.talk('picture ; raw Forty-two');
  // Not all tool frames have a picture, since "raw" makes some too, so the one with an image is
  // searched for.
  const path =
    chat.framesOf('acp_tool_call').find(({ data }) => data.update.rawOutput?.image)?.data.update.rawOutput?.image
      ?.path ?? '';
  assert.equal(readFileSync(path, 'base64'), PICTURE);
  assert.partialDeepStrictEqual((await chat.rows()).at(-1)?.content, {
    update: { content: [{ content: { text: 'Forty-two' } }] },
  });

  const move = (step: string) =>
    Promise.all([chat, second].map(({ id }) => backend.call('POST', `/api/sidebar/conversation/${id}/${step}`)));
  // The third chat is deleted while the other two are archived. It is then the last one in sight
  // but not the last of the folder, so the file must stay for the two that return.
  await move('archive');
  await third.call('DELETE', '');
  await move('unarchive');
  assert.ok(existsSync(path));
  await Promise.all([chat, second].map((one) => one.call('DELETE', '')));
  // Now no chat of the folder is left, and the file goes with them.
  assert.equal(existsSync(path), false);
});

test('the picture in the answer of an MCP server that Codex passes on is shown, and not its letters', async () => {
  const chat = await backend.openChat();
  const image = { type: 'image', mimeType: 'image/png', data: PICTURE };
  // The image lies one level deeper than in a plain tool result, inside `result.content`, and has
  // to be found there.
  await chat.talk(`raw ${JSON.stringify({ result: { content: [image] }, error: null })}`);
  const { data } = chat.framesOf('acp_tool_call').at(-1) ?? {};
  assert.equal(readFileSync(data?.update.rawOutput?.image?.path ?? '', 'base64'), PICTURE);
  // The stored row may hold the path of the file but not the base64 data, which would otherwise
  // fill the chat as text.
  assert.doesNotMatch(JSON.stringify((await chat.rows()).at(-1)), /iVBORw/);
});

test('what a tool answers is shown as its texts, however the agent passes it on', async () => {
  const chat = await backend.openChat();
  const link = { type: 'resource_link', name: 'notes', uri: 'file:///notes.txt' };
  for (const [output, expected] of [
    ['Forty-two', ['Forty-two']],
    [
      { result: { content: [{ type: 'text', text: 'one\ntwo' }, link] }, error: null },
      ['one\ntwo', '[notes](file:///notes.txt)'],
    ],
    [{ result: null, error: { message: 'No luck' } }, ['No luck']],
  ] as const) {
    // A string goes out bare, because `JSON.stringify` would put quotes around it and the expected
    // text would no longer match.
    await chat.talk(`raw ${typeof output === 'string' ? output : JSON.stringify(output)}`);
    // One content item for each expected text, in order. The link has become Markdown made of its
    // name and address, and a failed call shows its error message.
    const items = expected.map((text) => ({ content: { text } }));
    assert.partialDeepStrictEqual((await chat.rows()).at(-1)?.content, { update: { content: items } });
  }
});

test('the agent of a fork at a question knows the question, and not the reply to it', async () => {
  const chat = await backend.openChat();
  const sent = await chat.send('remember quince');
  // The reply must be complete before the fork, or its absence there would prove nothing.
  await chat.outcomeOf(sent);
  const fork = backend.join(await chat.call<ApiConversation>('POST', '/fork', { message_id: sent.msg_id }));
  const { text } = await fork.talk('context');
  assert.match(text, /User: remember quince/);
  // "Noted" is part of the reply, which comes after the message forked at. The empty recall below
  // shows that the question is passed on as history and not carried out again.
  assert.doesNotMatch(text, /Noted/);
  assert.equal((await fork.talk('recall')).text, 'I remember: ');
});

test("a path that cannot be used, and a body without bottom, are the caller's fault", async () => {
  const chat = await backend.openChat();
  symlinkSync('loop', join(chat.workspace, 'loop'));
  // Three ways to fail in the file system: a null byte once decoded, a name far too long, and a
  // link that leads to itself. None may surface as an error of the server.
  for (const path of ['a%00', 'x'.repeat(5_000), 'loop']) {
    await assert.rejects(chat.call('GET', `/workspace?path=${path}`), { status: 400 });
  }
  // Gives {"a":{"a":…1…}} with a thousand levels. Its syntax is valid, so the depth is the reason
  // to refuse it.
  const extra = JSON.parse(`${'{"a":'.repeat(1_000)}1${'}'.repeat(1_000)}`);
  await assert.rejects(chat.call('PATCH', '', { extra }), { status: 400 });
});
