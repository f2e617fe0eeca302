/*
 * Checks what the bridge really sends and how it reads the answers, with the network replaced by
 * answerRequests, which records each request and replies with a prepared response. A table covers
 * method, path, body and headers; the tests after it cover refused paths, version headers and the
 * reshaping of conversations, workspaces, turns, teams and skill files.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../test/support/page-globals.ts';
import { ipcBridge } from './ipc-bridge.ts';
import { fromApiTurnCompleted } from './turn-completed.ts';

silenceConsole();

const { conversation, cron, database, fs, memory, sidebar, task, team } = ipcBridge;
/**
 * The orvel_1 id counts as a managed provider: the codex row below sends this model, while the row
 * with an assistant and no codex backend drops it.
 */
const managed = { id: 'orvel_1', use_model: 'm' };
const conversation_id = 'c';

/**
 * A row without a third item expects no body at all, which differs from {}. Several rows pin edge
 * values: a blank use_model removes the model, an empty ids list asks for limit=500 in place of
 * ids, and a memory limit of 12 is cut to 5.
 */
const REQUESTS: [call: () => Promise<unknown>, line: string, body?: unknown][] = [
  [
    () => conversation.create.invoke({ type: 'acp', assistant: { id: 'a' }, model: managed }),
    'POST /api/conversations',
    { assistant: { id: 'a' } },
  ],
  [
    () => conversation.create.invoke({ type: 'acp', extra: { backend: 'codex' }, model: managed }),
    'POST /api/conversations',
    { type: 'acp', extra: { backend: 'codex' }, model: { provider_id: 'orvel_1', model: 'm' } },
  ],
  [
    () => conversation.update.invoke({ id: 'c', updates: { name: 'n', model: { id: 'p', use_model: ' ' } } }),
    'PATCH /api/conversations/c',
    { name: 'n' },
  ],
  [() => conversation.ensureRuntime.invoke({ conversation_id }), 'POST /api/conversations/c/runtime/ensure'],
  [
    () => conversation.resumeTask.invoke({ conversation_id, task_id: 't', content: ' ' }),
    'POST /api/conversations/c/tasks/t/resume',
    {},
  ],
  [
    () => conversation.answerAsk.invoke({ conversation_id, request_id: 'a/b', decline: true, answers: [] }),
    'POST /api/conversations/c/asks/a%2Fb/answer',
    { decline: true },
  ],
  [() => fs.deleteSkill.invoke({ skill_name: '../providers/x?y' }), 'DELETE /api/skills/..%2Fproviders%2Fx%3Fy'],
  [() => fs.removeCustomExternalPath.invoke({ path: 'a b' }), 'DELETE /api/skills/external-paths?path=a%20b'],
  [() => team.listTasks.invoke({ team_id: 't', ids: [] }), 'GET /api/teams/t/tasks?limit=500'],
  [() => team.listTasks.invoke({ team_id: 't', ids: ['a', 'b'] }), 'GET /api/teams/t/tasks?ids=a%2Cb'],
  [
    () => database.getConversationMessages.invoke({ conversation_id, limit: 0 }),
    'GET /api/conversations/c/messages?limit=0',
  ],
  [() => sidebar.get.invoke({ win: ['a b', 'c'], archived: false }), 'GET /api/sidebar?win=a+b&win=c'],
  [() => memory.search.invoke({ q: 'x', limit: 12 }), 'GET /api/memory/search?q=x&limit=5'],
  [
    () => cron.updateJob.invoke({ job_id: 'j', updates: { enabled: false } }),
    'PUT /api/cron/jobs/j',
    { enabled: false },
  ],
  [() => task.stopAll.invoke(), 'POST /api/conversations/cancel-all'],
];

for (const [call, line, body] of REQUESTS) {
  // JSON.stringify gives undefined for a missing body, and that is what lets the fallback text
  // appear in the title.
  test(`a call sends ${line} ${JSON.stringify(body) ?? 'without a body'}`, async (t) => {
    // One answer serves every row, so a call whose response map needs other fields, such as the
    // items of getUserConversations, would throw here and needs a test of its own.
    const requests = answerRequests(t, () => Response.json({ data: { groups: [] } }));
    await call();
    const sent = requests.map((request) => [`${request.method} ${request.path}`, request.body, request.headers]);
    // The comparison is strict and covers the whole list, so a second request or an extra header
    // fails the row. A call without a body must not send a content type either.
    assert.deepEqual(sent, [[line, body, body ? { 'content-type': 'application/json' } : {}]]);
  });
}

test('a name that would climb out of its path is not sent', async (t) => {
  const requests = answerRequests(t, () => Response.json({}));
  // Encoding leaves two dots unchanged, and URL parsing would then resolve them to the parent
  // path, so the call has to refuse them. The longer name in the table is sendable because its
  // slashes are encoded.
  await assert.rejects(fs.deleteSkill.invoke({ skill_name: '..' }));
  await assert.rejects(memory.archive.invoke({ id: '' }));
  // A rejection alone could also come after sending, so the empty list is what proves that nothing
  // left.
  assert.deepEqual(requests, []);
});

test('a write names the version that it was made against, also version 0', async (t) => {
  const requests = answerRequests(t, () => Response.json(true));
  // 0 is falsy, so a plain truth test on ifMatch would lose the header and let the write go ahead
  // unconditionally.
  for (const ifMatch of [0, undefined]) {
    await fs.writeContent.invoke({ file: { kind: 'local', path: '/a' }, data: '', ifMatch });
  }
  assert.deepEqual(
    requests.map(({ headers }) => headers['if-match']),
    ['0', undefined],
  );
});

test('a conversation arrives with its model and knows whether its folder was chosen', async (t) => {
  // The same folder appears twice and only the second is marked temporary, so the flag alone
  // decides custom_workspace. The null model must come out as undefined.
  const items = [
    { model: { provider_id: 'p', model: 'm' }, extra: { workspace: '/w' } },
    { model: null, extra: { workspace: '/w', is_temporary_workspace: true } },
  ];
  answerRequests(t, () => Response.json({ data: { items } }));
  const page = await database.getUserConversations.invoke({});
  assert.deepEqual(
    page.items.map(({ model, extra }) => [model?.use_model, extra.custom_workspace]),
    [
      ['m', true],
      [undefined, false],
    ],
  );
});

test('a workspace folder is asked for by its relative path and comes back as one node', async (t) => {
  const requests = answerRequests(t, () => Response.json([{ name: 'a.ts', type: 'file' }]));
  const list = (path: string) => conversation.getWorkspace.invoke({ conversation_id, workspace: '/w/app', path });
  // The awaits run in order, which fixes the order of the recorded requests. Each answer is a list
  // with one node, taken apart here.
  const [[root], [folder]] = [await list('/w/app/'), await list('/w/app/src/ui')];
  // The workspace itself, even with a trailing slash, is asked for as a dot; deeper folders lose
  // the workspace prefix.
  assert.deepEqual(
    requests.map(({ path }) => path.split('?')[1]),
    ['path=.', 'path=src%2Fui'],
  );
  assert.deepEqual([root?.name, root?.children?.[0]?.relativePath], ['app', 'a.ts']);
  // The answer holds only the name a.ts, so the full path must have been built from the folder
  // that was asked for.
  assert.deepEqual([folder?.name, folder?.children?.[0]?.fullPath], ['ui', '/w/app/src/ui/a.ts']);
});

test('a completed turn without a status does not claim that a message can be sent', () => {
  // The raw turn has no status and spells turnId in camel case; session_id falls back to the
  // conversation's id.
  const bare = fromApiTurnCompleted({ conversation_id, runtime: { turnId: 't' } });
  assert.deepEqual(
    [bare.session_id, bare.turn_id, bare.status, bare.state, bare.can_send_message],
    ['c', 't', 'finished', 'unknown', false],
  );
  // Here the status is stated, so the state becomes ai_waiting_input and sending is allowed.
  // Without a runtime, turn_id is null and not undefined.
  const finished = fromApiTurnCompleted({ status: 'finished' });
  assert.deepEqual(
    [finished.state, finished.can_send_message, finished.runtime.turn_id],
    ['ai_waiting_input', true, null],
  );
});

test('a team under older field names is understood, and one without its reset capability is refused', async (t) => {
  const slot = { role: 'lead', agent_type: 'codex', status: 'thinking' };
  const context_reset = { supported: true, availability: 'ready' };
  // Both teams get the same older fields, and only the path ending in good adds the capability, so
  // its absence is the sole reason for the refusal below.
  answerRequests(t, ({ path }) =>
    Response.json({ leader_agent_id: 'l', agents: [path.endsWith('good') ? { ...slot, context_reset } : slot] }),
  );
  const found = await team.get.invoke({ id: 'good' });
  const leader = found?.assistants[0];
  // Older values are translated as well as names: lead becomes leader and thinking becomes active.
  assert.deepEqual(
    [found?.leader_assistant_id, leader?.role, leader?.assistant_backend, leader?.status],
    ['l', 'leader', 'codex', 'active'],
  );
  await assert.rejects(team.get.invoke({ id: 'bad' }), /Invalid team context-reset capability/);
});

test("a skill's files are listed from its folder, with its own text first", async (t) => {
  // The answer is out of order on purpose of the check: the skill's own text comes last and has an
  // upper-case extension, yet must be found and moved ahead of the folder and the other file.
  const entries = [{ name: 'b.md' }, { name: 'docs', is_file: false, children: [{ name: 'x' }] }, { name: 'skill.MD' }];
  const requests = answerRequests(t, () => Response.json(entries));
  const nodes = await fs.listSkillFiles.invoke({ skill_location: 'C:\\skills\\pdf\\SKILL.md' });
  // The file name is cut off and backslashes become slashes before the folder is requested.
  assert.deepEqual(requests[0]?.body, { dir: 'C:/skills/pdf', root: 'C:/skills/pdf' });
  assert.deepEqual(
    nodes.map(({ name }) => name),
    ['skill.MD', 'docs', 'b.md'],
  );
  // Index 1 is docs after sorting. Its child arrived with a name only, so docs/x shows that the
  // path is built from the parent.
  assert.equal(nodes[1]?.children?.[0]?.relativePath, 'docs/x');
});
