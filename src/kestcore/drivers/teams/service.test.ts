import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { after, test } from 'node:test';
import { createLongCommand } from '../../../../test/support/chat.ts';
import { isRunning, listProcesses } from '../../../../test/support/processes.ts';
import {
  type ProviderStub,
  type StubReply,
  type StubRequest,
  startProviderStub,
} from '../../../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { findAssistantOf, registerScriptedAgent } from '../../../../test/support/scripted-conversation.ts';
import { callTool, createTeam, driveTeam, mailTo } from '../../../../test/support/teams.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { AssistantDetail } from '../../../common/records/assistant.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { MessagePage } from '../../../common/records/message.ts';
import type { SidebarGroup } from '../../../common/records/sidebar.ts';
import type { Team, TeamActivityPage, TeamRun, TeamTask } from '../../../common/records/team.ts';
import { KESTRIX_AGENT_ID } from '../../data/agents/service.ts';
import { followMode } from './members.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());
const { call, socket } = backend;
const direct = (await registerScriptedAgent(backend, ['--http'])).assistant.id;
const relayed = (await registerScriptedAgent(backend, [], 'Without HTTP')).assistant.id;

async function openTeam(members: Record<string, string> = { Lead: direct, Ann: direct }) {
  const team = await createTeam(backend, members);
  const driver = driveTeam(backend, team);
  return { ...driver, id: team.id, [Symbol.asyncDispose]: async () => void (await call('DELETE', driver.path)) };
}

async function addProvider({ provider }: ProviderStub) {
  const { id } = await call<{ id: string }>('POST', '/api/providers', provider);
  return { [Symbol.asyncDispose]: async () => void (await call('DELETE', `/api/providers/${id}`)) };
}

test('members write to each other, also one whose agent cannot speak HTTP, and the leader goes on by itself', async () => {
  await using team = await openTeam({ Lead: direct, Ann: relayed });
  await team.ask('Lead', mailTo('Ann', mailTo('Lead', 'say It is 391')));

  assert.ok((await team.listReplies('Lead')).includes('It is 391'));
  assert.partialDeepStrictEqual((await team.listRows('Ann'))[0], {
    position: 'left',
    content: { teammateMessage: true, senderName: 'Lead', senderConversationId: team.slot('Lead').conversation_id },
  });
  const [lead, ann] = [team.slot('Lead').slot_id, team.slot('Ann').slot_id];
  assert.deepEqual(
    (await team.listMail()).map((mail) => [mail.from_agent_id, mail.to_agent_id, mail.msg_type, mail.read]),
    [
      ['user', lead, 'message', true],
      [lead, ann, 'message', true],
      [ann, lead, 'message', true],
      [ann, lead, 'idle_notification', true],
    ],
  );
  const runs = socket.frames.filter(({ name, data }) => name.startsWith('team.run') && data.team_id === team.id);
  assert.deepEqual(
    runs.map(({ name }) => name),
    ['team.runAccepted', 'team.runStarted', 'team.runCompleted'],
  );

  const first = await call<TeamActivityPage>('GET', `${team.path}/activity?limit=3`);
  const cursor = `cursor_ts=${first.next_cursor?.ts}&cursor_id=${first.next_cursor?.id}`;
  const rest = await call<TeamActivityPage>('GET', `${team.path}/activity?limit=3&${cursor}`);
  assert.partialDeepStrictEqual(rest, { has_more: false, items: [{ message: { from_agent_id: 'user' } }] });
});

test('kestrix leads agents of the protocol with the same tools, and never asks for them', async () => {
  const tool = (name: string, input: object): StubReply => ({
    toolCalls: [{ name: `mcp__orvel-team__${name}`, input }],
  });
  function respond({ body }: StubRequest): StubReply {
    const last = body.messages?.at(-1);
    if (last?.role === 'tool') return { text: 'Asked.' };
    if (JSON.stringify(last).includes('team_notice')) return { text: `Result: ${/391/.exec(JSON.stringify(last))}` };
    return tool('send_message', { to: 'Ann', content: 'say 391' });
  }
  using stub = await startProviderStub({ respond });
  await using _provider = await addProvider(stub);
  await using team = await openTeam({ Lead: (await findAssistantOf(backend, KESTRIX_AGENT_ID)).id, Ann: direct });

  assert.equal(await team.ask('Lead', 'Have Ann compute 17×23'), 'Result: 391');
  assert.match(JSON.stringify(stub.requests[0]?.body.messages), /You lead the team.*Ann/);
});

test('members who thank each other for ever are paused, and the leader chat says why', async () => {
  const thanks = { toolCalls: [{ name: 'mcp__orvel-team__send_message', input: { to: '*', content: 'Thanks' } }] };
  using stub = await startProviderStub({
    respond: ({ body }) => (body.messages?.at(-1)?.role === 'tool' ? { text: 'Sent.' } : thanks),
  });
  await using _provider = await addProvider(stub);
  const { id } = await findAssistantOf(backend, KESTRIX_AGENT_ID);
  await using team = await openTeam({ Lead: id, Ann: id });
  await team.ask('Lead', 'Be polite');
  await socket.waitForEvent<TeamRun>('team.runFailed', ({ reason }) => reason === 'round_limit');
  assert.match((await team.listRows('Lead')).at(-1)?.content.content ?? '', /round_limit/);
});

test('the leader adds a member, who works in the same folder; a teammate can neither add one nor leave its team', async () => {
  await using team = await openTeam();
  await using other = await openTeam();
  assert.match(await team.ask('Lead', callTool('list_assistants')), new RegExp(direct));
  await team.ask('Lead', `${callTool('add_member', { assistant_id: direct, name: 'Bob' })} ; ${mailTo('Bob', 'pid')}`);
  const grown = await team.get();
  assert.ok(isRunning(Number((await driveTeam(backend, grown).listReplies('Bob'))[0])));
  const workspaces = await call<unknown[]>('GET', `/api/conversations/${team.slot('Lead').conversation_id}/associated`);
  assert.equal(workspaces.length, 2);

  assert.match(await team.ask('Ann', 'context'), /team_members.*Bob/);
  assert.match(await team.ask('Ann', callTool('add_member', { assistant_id: direct, name: 'Eve' })), /not found/);
  assert.match(await team.ask('Ann', mailTo(other.slot('Ann').slot_id, 'say Hi')), /no member/);
  assert.equal((await backend.request('/mcp/team', { method: 'POST' })).status, 401);

  await call('DELETE', team.pathOf('Ann'));
  await assert.rejects(call('DELETE', team.pathOf('Lead')), { status: 400 });
  const { groups } = await call<{ groups: SidebarGroup[] }>('GET', '/api/sidebar?archived=true');
  assert.match(JSON.stringify(groups), new RegExp(team.slot('Ann').conversation_id));
  assert.match(JSON.stringify(await team.listRows('Ann')), /team_members/);
  const left = `/api/conversations/${team.slot('Ann').conversation_id}`;
  assert.equal((await call<ApiConversation>('GET', left)).extra.team_id, undefined);
  await call('DELETE', left);
  assert.deepEqual(
    (await team.get()).assistants.map(({ assistant_name }) => assistant_name),
    ['Lead', 'Bob'],
  );
});

test('a task that waits for another is handed out, and can be begun, only when that one is completed', async () => {
  await using team = await openTeam();
  const create = async (input: object): Promise<TeamTask> => {
    await team.ask('Lead', callTool('create_task', input));
    return (await call<TeamTask[]>('GET', `${team.path}/tasks`)).at(-1) ?? assert.fail();
  };
  const a = await create({ subject: 'A' });
  const b = await create({ subject: 'B', description: 'say B begins', owner: 'Ann', blocked_by: [a.id] });
  assert.match(await team.ask('Lead', callTool('update_task', { id: b.id, status: 'in_progress' })), /waits for/);
  assert.match(await team.ask('Lead', callTool('update_task', { id: a.id, blocked_by: [b.id] })), /wait for itself/);
  assert.deepEqual(await team.listReplies('Ann'), []);

  await team.ask('Lead', callTool('update_task', { id: a.id, status: 'completed', description: 'Nine pears' }));
  assert.deepEqual(await team.listReplies('Ann'), ['B begins']);
  assert.match(await team.ask('Ann', callTool('list_tasks')), /Nine pears/);
});

test('a stop ends the command of the turn, and with its run; what it has held back waits for the word of the user', async () => {
  await using team = await openTeam();
  const isSleeping = () => listProcesses().some(({ command }) => command.endsWith('sleep 300.125'));
  await team.send('Ann', 'run sleep 300.125');
  await waitFor('the command', isSleeping);
  await team.send('Ann', 'wait');
  await assert.rejects(call('POST', `${team.pathOf('Ann')}/runtime/restart`), { code: 'TEAM_MEMBER_BUSY' });
  const pause = `${team.path}/runs/${(await team.getRunState()).active_run?.team_run_id}/agents/${team.slot('Ann').slot_id}/pause`;
  await call('POST', pause);
  await socket.waitForEvent<TeamRun>('team.runCancelled', ({ team_id }) => team_id === team.id);
  assert.equal(isSleeping(), false);
  assert.partialDeepStrictEqual(await team.getWork('Ann'), { state: 'paused', queued_foreground_count: 1 });
  await assert.rejects(call('POST', pause), { status: 400, message: /no active team run to pause/ });

  await call('POST', `${team.pathOf('Ann')}/context/reset`);
  await team.ask('Lead', mailTo('Ann', 'say Ordered'));
  await team.ask('Ann', 'say Instead');
  assert.deepEqual(await team.listReplies('Ann'), ['Ordered', 'Instead']);
  assert.partialDeepStrictEqual(await team.getWork('Ann'), { state: 'paused', held_count: 1 });

  await call('DELETE', `${team.pathOf('Ann')}/held`);
  assert.partialDeepStrictEqual(await team.getWork('Ann'), { state: 'idle', held_count: 0 });
  const dropped = (await team.listMail()).filter(({ is_dropped }) => is_dropped).map(({ content }) => content);
  assert.deepEqual(dropped, ['wait']);
  assert.deepEqual(
    (await team.listRows('Ann')).filter(({ status }) => status === 'pending'),
    [],
  );
});

test('a leader who is corrected learns in the same turn what its team has done meanwhile', async () => {
  await using team = await openTeam();
  const pause = async (name: string) => {
    const run = (await team.getRunState()).active_run?.team_run_id;
    await call('POST', `${team.path}/runs/${run}/agents/${team.slot(name).slot_id}/pause`);
  };
  const work = createLongCommand();
  await team.send('Lead', `${mailTo('Ann', `spawn ${work.line} ; say Result 42`)} ; wait`);
  await waitFor('Ann to work', async () => (await team.getWork('Ann'))?.state === 'running');
  await pause('Lead');
  // The stop lasts as long as the run, so there must be something to do throughout.
  await team.send('Ann', mailTo('Lead', 'say From Ann'));
  await work.end();
  await team.waitUntilDone();
  assert.match((await team.listReplies('Ann')).at(-1) ?? '', /Stopped: Lead/);
  assert.partialDeepStrictEqual(await team.getWork('Lead'), { state: 'idle', held_count: 0 });

  assert.match(await team.ask('Lead', 'context'), /Result 42.*say From Ann/);
});

test('a message that is sent again under its name reaches its member once', async () => {
  await using team = await openTeam();
  const message = { content: 'say Done', msg_id: 'chosen-by-the-window' };
  const send = () => call('POST', `${team.pathOf('Ann')}/messages`, message);
  await Promise.all([send(), send()]);
  await team.waitUntilDone();
  await send();
  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Ann'), ['Done']);
});

test('what to do instead of a refused step reaches a leader for whom a report waits', async () => {
  await using team = await openTeam();
  const { conversation_id } = team.slot('Lead');
  const lead = backend.join(await call<ApiConversation>('GET', `/api/conversations/${conversation_id}`));
  await team.send('Lead', `${mailTo('Ann', 'say Done')} ; write a.txt pear`);
  const request = await lead.waitForRequest();
  await waitFor('the report', async () =>
    (await team.listMail()).some((mail) => mail.msg_type === 'idle_notification'),
  );
  await lead.confirm(request, { value: 'cancel', reason: 'say Quince' });
  await team.waitUntilDone();
  assert.deepEqual((await team.listReplies('Lead')).slice(-2), ['Quince', 'Noted.']);
});

test('what was attached goes with its team, also when the leader has told a member of it', async () => {
  const body = new FormData();
  body.set('file', new File([''], 'passport.txt'));
  const { data: path } = JSON.parse(await (await backend.request('/api/fs/upload', { method: 'POST', body })).text());
  const team = await openTeam();
  const content = mailTo('Ann', `say I read ${path}`);
  await call('POST', `${team.pathOf('Lead')}/messages`, { content, files: [{ kind: 'upload', path }] });
  await team.waitUntilDone();
  assert.ok(existsSync(path));
  await call('DELETE', team.path);
  assert.equal(existsSync(path), false);
});

test('an interruption goes first, and the queue follows', async () => {
  await using team = await openTeam();
  for (const text of ['wait', 'say one', 'say two']) await team.send('Ann', text);
  await waitFor('the turn', async () => (await team.getWork('Ann'))?.state === 'running');
  await call('POST', `${team.pathOf('Ann')}/interrupt`, { message: 'say first' });
  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Ann'), ['first', 'one', 'two']);
});

test('a member whose turn ends on a full disk goes on with its mail once there is room', async () => {
  await using team = await openTeam();
  const work = createLongCommand();
  await team.send('Ann', `spawn ${work.line} ; say First`);
  await team.send('Ann', 'say Second');
  const chat = `/api/conversations/${team.slot('Ann').conversation_id}`;
  const listRows = () => call<MessagePage>('GET', `${chat}/messages`);
  // From here on nothing is written until she ends: SQLite would refuse it while another connection writes.
  await waitFor('Ann to work', async () => (await listRows()).items.some(({ type }) => type === 'acp_tool_call'));

  // Other connections hear of this trigger as they do of a full disk.
  using database = new DatabaseSync(join(backend.dataDir, 'kestcore.db'));
  database.exec(`CREATE TRIGGER full_disk BEFORE UPDATE ON team_slots
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  await work.end();
  await waitFor('her turn to end', async () => !(await call<ApiConversation>('GET', chat)).runtime?.is_processing);
  database.exec('DROP TRIGGER full_disk');

  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Ann'), ['First', 'Second']);
});

test('pausing all tasks pauses a team, which would otherwise go on with the mail that waits', async () => {
  await using team = await openTeam();
  await team.send('Ann', 'wait');
  await waitFor('the turn', async () => (await team.getWork('Ann'))?.state === 'running');
  await team.send('Ann', 'say Next');

  assert.deepEqual(await call('POST', '/api/conversations/cancel-all'), { count: 1 });
  await team.waitUntilDone();
  assert.partialDeepStrictEqual(await team.getWork('Ann'), { state: 'paused', queued_foreground_count: 1 });

  await team.ask('Ann', 'say Again');
  await call('POST', `${team.pathOf('Ann')}/held/release`);
  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Ann'), ['Again', 'Next']);
});

test('a reconnected member still knows what it was told; one with a new context does not, and keeps its chat', async () => {
  await using team = await openTeam();
  await team.ask('Ann', 'remember quince');
  const pid = await team.ask('Ann', 'pid');
  await call('POST', `${team.pathOf('Ann')}/runtime/restart`);
  assert.notEqual(await team.ask('Ann', 'pid'), pid);
  assert.match(await team.ask('Ann', 'recall'), /quince/);

  const result = await call('POST', `${team.pathOf('Ann')}/context/reset`);
  assert.deepEqual(result, { reset_status: 'completed', runtime_status: 'ready' });
  assert.doesNotMatch(await team.ask('Ann', 'context ; recall'), /quince/);
  assert.match(JSON.stringify(await team.listRows('Ann')), /remember quince.*context_reset/);
  await assert.rejects(call('POST', `${team.pathOf('Lead')}/context/reset`), { code: /LEADER_NOT_TARGETABLE/ });
});

test('a member that cannot start fails the session, and one that crashes later is woken again', async () => {
  const signedOut = (await registerScriptedAgent(backend, ['--signed-out'], 'Signed out')).assistant.id;
  await using team = await openTeam({ Lead: direct, Ann: direct, Bob: signedOut });
  await assert.rejects(call('POST', `${team.path}/session`), { code: 'TEAM_MEMBER_RUNTIME_FAILED' });
  assert.equal((await team.getWork('Bob'))?.blocked_reason, 'runtime_failed');
  await call('POST', `${team.pathOf('Ann')}/attach`);
  assert.equal(await team.ask('Ann', 'say Here'), 'Here');
  await team.ask('Lead', mailTo('Bob', 'say Hi'));
  assert.match((await team.listMail()).at(-1)?.content ?? '', /could not be started/);
  await call('DELETE', team.pathOf('Bob'));
  await call('DELETE', `/api/conversations/${team.slot('Bob').conversation_id}`);
  await call('POST', `${team.path}/session`);

  await team.ask('Ann', 'crash');
  assert.match((await team.listMail()).at(-1)?.content ?? '', /My turn failed/);
  await call('POST', `${team.path}/session-mode`, { mode: 'plan' });
  assert.match(await team.ask('Ann', 'options'), /mode=plan/);
  assert.match(await team.ask('Lead', 'options'), /mode=plan/);
});

test('a member whose start fails for a moment still does what it was sent', async () => {
  using folder = createTemporaryFolder();
  const flags = ['--http', `--fails-once=${folder.path}/failed`];
  const shaky = (await registerScriptedAgent(backend, flags, 'Shaky')).assistant.id;
  await using team = await openTeam({ Lead: direct, Ann: shaky });
  assert.equal(await team.ask('Ann', 'say Here'), 'Here');
});

test('a turn that a member gets from elsewhere is part of a run, and the mail of the team waits for it', async () => {
  await using team = await openTeam();
  await call('POST', `/api/conversations/${team.slot('Ann').conversation_id}/messages`, { content: 'wait' });
  await waitFor('the turn', async () => (await team.getWork('Ann'))?.state === 'running');
  await team.send('Ann', 'say After');
  assert.equal((await team.getWork('Ann'))?.queued_foreground_count, 1);
  await call('POST', `/api/conversations/${team.slot('Ann').conversation_id}/cancel`);
  await team.waitUntilDone();
  assert.deepEqual(await team.listReplies('Ann'), ['After']);
});

test('an archived team is stopped, stands in the archive as one item, and comes back whole', async () => {
  await using team = await openTeam();
  const pid = Number(await team.ask('Ann', 'pid'));
  await team.send('Ann', 'wait');
  await waitFor('the turn', async () => (await team.getWork('Ann'))?.state === 'running');
  await team.send('Ann', 'say Long forgotten');
  await call('POST', `/api/sidebar/team/${team.id}/archive`);
  assert.equal(isRunning(pid), false);
  assert.deepEqual(await call('GET', '/api/teams?user_id=somebody'), []);
  await assert.rejects(team.send('Ann', 'say Hi'), { status: 409 });
  const { groups } = await call<{ groups: SidebarGroup[] }>('GET', '/api/sidebar?archived=true');
  assert.deepEqual(
    groups.flatMap(({ items }) => items.map(({ type }) => type)),
    ['team'],
  );

  await call('POST', `/api/sidebar/team/${team.id}/unarchive`);
  await call('POST', `${team.path}/session`);
  assert.equal((await team.getWork('Ann'))?.held_count, 1);
  assert.equal(await team.ask('Ann', 'say Back'), 'Back');
  assert.equal((await team.listReplies('Ann')).includes('Long forgotten'), false);
});

test('a team that is asked for twice under one id is made once', async () => {
  const id = randomUUID();
  const agents = [{ role: 'lead', assistant_id: direct }];
  const count = async () => (await call<unknown[]>('GET', '/api/teams')).length;
  const before = await count();
  const order = () => call('POST', '/api/teams', { id, name: 'Crew', agents });
  const answers = await Promise.allSettled([order(), order()]);
  await assert.rejects(order(), { code: 'CONFLICT' });
  assert.deepEqual(answers.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  assert.equal(await count(), before + 1);
  const { assistants } = await call<Team>('GET', `/api/teams/${id}`);
  assert.equal(assistants.length, 1);
  await call('DELETE', `/api/teams/${id}`);
});

test('a request that names no usable team makes nothing', async () => {
  const lead = { role: 'lead', assistant_id: direct };
  for (const [request, expected] of [
    [{ agents: [lead, {}] }, { code: 'TEAM_ASSISTANT_ID_REQUIRED' }],
    [{ agents: [lead, { assistant_id: 'x' }] }, { code: 'TEAM_ASSISTANT_NOT_FOUND', details: { assistant_id: 'x' } }],
    [
      { agents: [{ ...lead, backend: 'x' }] },
      { code: 'TEAM_ASSISTANT_FIELD_UNSUPPORTED', details: { field: 'backend' } },
    ],
    [{ agents: [lead, lead] }, { code: 'BAD_REQUEST' }],
    [{ agents: [lead], workspace: '/no/such/folder' }, { code: 'WORKSPACE_PATH_UNAVAILABLE' }],
  ] as const) {
    await assert.rejects(call('POST', '/api/teams', { name: 'Crew', ...request }), expected);
  }
  assert.deepEqual((await call<{ items: unknown[] }>('GET', '/api/conversations')).items, []);
});

test("a new name of the team or of a member is also the name of the member's chat", async () => {
  await using team = await openTeam();
  await call('PATCH', `${team.path}/name`, { name: 'Cooks' });
  await call('PATCH', `${team.pathOf('Ann')}/name`, { name: 'Anna' });
  const names = ['Lead', 'Ann'].map(async (name) => {
    const { conversation_id } = team.slot(name);
    return (await call<ApiConversation>('GET', `/api/conversations/${conversation_id}`)).name;
  });
  assert.deepEqual(await Promise.all(names), ['Cooks - Lead', 'Cooks - Anna']);
});

test("the leader's mode also holds for a member whose agent was started anew within a turn", async () => {
  await using team = await openTeam();
  await team.ask('Ann', 'lose');
  await team.ask('Ann', 'say Here again');
  await call('POST', `${team.path}/session-mode`, { mode: 'plan' });
  assert.match(await team.ask('Ann', 'options'), /mode=plan/);
});

test("a member that sleeps or joins keeps its own mode when its agent does not know the leader's", async () => {
  const { assistant } = await registerScriptedAgent(backend, ['--basic'], 'Careful');
  await using team = await openTeam({ Lead: direct, Ann: assistant.id });
  const readMode = async ({ conversation_id }: { conversation_id: string }) =>
    (await call<ApiConversation>('GET', `/api/conversations/${conversation_id}`)).extra.session_mode;
  await team.ask('Ann', 'say Hi');
  await call('PUT', `/api/conversations/${team.slot('Ann').conversation_id}/config-options/mode`, { value: 'plan' });
  await call('DELETE', `${team.path}/session`);
  await call('POST', `${team.path}/session-mode`, { mode: 'yolo' });

  const draft = { name: 'Bob', assistant_id: assistant.id };
  const joined = await call<{ conversation_id: string }>('POST', `${team.path}/agents`, { assistant: draft });
  assert.deepEqual([await readMode(team.slot('Ann')), await readMode(joined)], ['plan', 'default']);
});

test('a new member asks, whatever was used last with its assistant, and whatever its agent would begin with', async () => {
  const { assistant } = await registerScriptedAgent(backend, ['--http', '--modes=auto-high,normal'], 'Bold');
  const chat = await call<ApiConversation>('POST', '/api/conversations', { assistant: { id: assistant.id } });
  await call('PUT', `/api/conversations/${chat.id}/config-options/mode`, { value: 'auto-high' });
  const { preferences } = await call<AssistantDetail>('GET', `/api/assistants/${assistant.id}`);
  assert.equal(preferences.last_permission_value, 'auto-high');
  await using team = await openTeam({ Lead: direct, Ann: assistant.id });
  assert.match(await team.ask('Ann', 'options'), /mode=normal/);
});

test('a member whose agent has other modes goes on unasked only under a leader that does', () => {
  const options = ['default', 'yolo'].map((value) => ({ value, name: value }));
  const modes: ConfigOption = { id: 'mode', name: 'Mode', type: 'select', current_value: '', options };
  assert.deepEqual(
    [followMode(modes, 'plan', 'yolo'), followMode(modes, 'plan', 'default'), followMode(modes, 'full-access', 'yolo')],
    ['default', undefined, undefined],
  );
  const renamed = { ...modes, options: ['agent', 'workspace-write'].map((value) => ({ value, name: value })) };
  assert.equal(followMode(renamed, 'auto', 'agent'), 'workspace-write');
});

test("the leader's mode holds for all members, and not for their assistants' other chats", async () => {
  const { assistant } = await registerScriptedAgent(backend, ['--http'], 'Modest');
  await using team = await openTeam({ Lead: direct, Ann: assistant.id });
  await call('POST', `${team.path}/session`);
  await call('POST', `${team.path}/session-mode`, { mode: 'plan' });
  const { extra } = await call<ApiConversation>('GET', `/api/conversations/${team.slot('Ann').conversation_id}`);
  const { preferences } = await call<AssistantDetail>('GET', `/api/assistants/${assistant.id}`);
  assert.deepEqual([extra.session_mode, preferences], ['plan', {}]);
});
