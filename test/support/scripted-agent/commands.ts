import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as delay, setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import * as acp from '@agentclientprotocol/sdk/unstable';
import { parseJson } from '../../../src/common/values.ts';
import { callModel, paint } from './account.ts';
import { CHOICES, FORM, MARKDOWN, PICTURE, PROPOSAL, SECRET } from './samples.ts';
import { type Session, saveSession } from './session.ts';
import { callTool } from './team.ts';

const FOR_EVER_MS = 2 ** 30;
const endsWhenRefused = process.argv.includes('--ends-when-refused');
const marksLate = process.argv.includes('--marks-late');

interface Scene {
  client: acp.AgentContext;
  session: Session;
  prompt: acp.ContentBlock[];
  signal: AbortSignal;
}

type Command = (...words: string[]) => Promise<unknown>;

export async function runScript(script: string, scene: Scene): Promise<void> {
  const { commands, say, tell } = createCommands(scene);
  // A cursor is the number of words known so far.
  const mark = () =>
    tell({ sessionUpdate: 'cursor_update', cursorId: `${scene.session.words.length}`, capabilities: { fork: {} } });
  if (marksLate && scene.session.words.length > 0) await mark();
  for (const step of script.split(' ; ')) {
    const [name = '', ...words] = step.trim().replace(/^\//, '').split(' ');
    const command = Object.hasOwn(commands, name) ? commands[name] : undefined;
    await (command ? command(...words) : say(`You said: ${step}`));
    scene.signal.throwIfAborted();
  }
  if (!marksLate) await mark();
}

function createCommands({ client, session, prompt, signal }: Scene) {
  const sessionId = session.id;
  const tell = (update: acp.SessionUpdate) => client.notify('session/update', { sessionId, update });
  const say = (text: string) => tell({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } });
  const tellStatus = (type: string) =>
    tell({ sessionUpdate: 'session_info_update', _meta: { codex: { threadStatus: { type } } } });
  const pause = (ms: number) => delay(ms, undefined, { signal });
  // Numbered anew in each turn, as some real agents do.
  let callCount = 0;

  async function startCall(call: Omit<acp.ToolCall, 'toolCallId'>) {
    callCount += 1;
    const toolCallId = `call_${callCount}`;
    await tell({ sessionUpdate: 'tool_call', toolCallId, status: 'in_progress', ...call });
    const end = (status: acp.ToolCallStatus, content?: acp.ToolCallContent[]) =>
      tell({ sessionUpdate: 'tool_call_update', toolCallId, status, content });
    return { toolCallId, end };
  }

  /** Keeps to the rate on average, however late the timers are. */
  async function stream(count: number, intervalMs: number, chunkAt: (index: number) => string): Promise<void> {
    const startMs = performance.now();
    for (let index = 0; index < count; index += 1) {
      const earlyMs = startMs + index * intervalMs - performance.now();
      await (earlyMs > 0 ? pause(earlyMs) : nextTurnOfLoop(undefined, { signal }));
      await say(chunkAt(index));
    }
  }

  function elicit(message: string, requestedSchema: acp.ElicitationSchema) {
    return client.request('elicitation/create', { sessionId, mode: 'form', message, requestedSchema });
  }

  const commands: Record<string, Command> = {
    say: (...words) => say(words.join(' ')),
    slow: (count = '20', ms = '50') => stream(Number(count), Number(ms), (index) => `word${index} `),
    markdown(kilobytes = '0', rate = '200') {
      const text = MARKDOWN.repeat(Math.max(Math.ceil((Number(kilobytes) * 1000) / MARKDOWN.length), 1));
      const chunks = text.match(Number(kilobytes) > 20 ? /.{1,100}/gs : /.{1,12}/gs) ?? [];
      return stream(chunks.length, 1000 / Number(rate), (index) => chunks[index] ?? '');
    },
    async think(...words) {
      for (const word of words.length > 0 ? words : 'Let me weigh the options first.'.split(' ')) {
        await tell({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: `${word} ` } });
        await pause(20);
      }
    },
    async tool(kilobytes = '0') {
      const call = await startCall({ title: 'Search the project', kind: 'search', rawInput: { pattern: 'load' } });
      const text = `${`${'x'.repeat(99)}\n`.repeat(Number(kilobytes) * 10)}last line`;
      await pause(20);
      await call.end('completed', [{ type: 'content', content: { type: 'text', text } }]);
    },
    async diff(file = 'notes.txt') {
      const call = await startCall({ title: `Edit ${file}`, kind: 'edit' });
      const path = join(session.cwd, file);
      await call.end('completed', [{ type: 'diff', path, oldText: 'one\ntwo\n', newText: 'one\n2\nthree\n' }]);
    },
    async write(file = 'marker.txt', ...words) {
      const [path, content] = [join(session.cwd, file), words.join(' ')];
      const call = await startCall({ title: `Write ${file}`, kind: 'edit', status: 'pending', rawInput: { path } });
      const { outcome } = await client.request('session/request_permission', {
        sessionId,
        toolCall: { toolCallId: call.toolCallId, content: [{ type: 'diff', path, newText: content }] },
        options: [
          { optionId: 'allow', name: 'Allow', kind: 'allow_once' },
          { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
          { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
        ],
      });
      if (outcome.outcome === 'cancelled') return;
      if (outcome.optionId === 'reject') {
        await call.end('failed', [{ type: 'content', content: { type: 'text', text: 'The user refused' } }]);
        if (endsWhenRefused) session.turn?.stop.abort();
        return say(`I left ${file} alone.`);
      }
      await client.request('fs/write_text_file', { sessionId, path, content });
      await call.end('completed', [{ type: 'diff', path, newText: content }]);
      await say(`I wrote ${file}.`);
    },
    /** As agents do it that may write unasked. */
    async replace(file = 'marker.txt', ...words) {
      const [path, newText] = [join(session.cwd, file), words.join(' ')];
      const content: acp.ToolCallContent[] = [{ type: 'diff', path, oldText: null, newText }];
      const call = await startCall({ title: `Write ${file}`, kind: 'edit', status: 'pending', content });
      await pause(200);
      await client.request('fs/write_text_file', { sessionId, path, content: newText });
      await call.end('completed', content);
    },
    async propose() {
      const call = await startCall({ title: 'Ready to code?', kind: 'switch_mode', rawInput: { plan: PROPOSAL } });
      const { outcome } = await client.request('session/request_permission', {
        sessionId,
        toolCall: {
          toolCallId: call.toolCallId,
          content: [{ type: 'content', content: { type: 'text', text: PROPOSAL } }],
        },
        options: [
          { optionId: 'auto', name: 'Yes, and auto-accept edits', kind: 'allow_always' },
          { optionId: 'ask', name: 'Yes, and approve each edit', kind: 'allow_once' },
          { optionId: 'stay', name: 'No, keep planning', kind: 'reject_once' },
        ],
      });
      await call.end('completed');
      await say(`You chose ${outcome.outcome === 'selected' ? outcome.optionId : 'nothing'}.`);
    },
    async replay(...words) {
      const recorded = JSON.parse(words.join(' ').replaceAll('WORKSPACE', session.cwd));
      for (const update of recorded.before ?? []) await tell(update);
      const { elicitation, request } = recorded;
      const answer = elicitation
        ? client.request('elicitation/create', { sessionId, ...elicitation })
        : client.request('session/request_permission', { sessionId, ...request });
      for (const update of recorded.after ?? []) await tell(update);
      const text = JSON.stringify(await answer);
      for (const update of recorded.answered ?? []) await tell(update);
      await say(text);
    },
    read: async (file = '') =>
      say((await client.request('fs/read_text_file', { sessionId, path: join(session.cwd, file) })).content),
    ask: async () => say(JSON.stringify(await elicit('A few questions', CHOICES))),
    form: async () => say(JSON.stringify(await elicit('Who are you?', FORM))),
    async secret() {
      const answer = await elicit('Sign in', SECRET);
      const token = acp.CreateElicitationResponse.isAccept(answer) ? String(answer.content?.token) : '';
      await say(`The token has ${token.length} characters.`);
    },
    async plan(ms = '50') {
      const steps = ['Read the code', 'Make the change', 'Run the tests'];
      for (let done = 0; done <= steps.length; done += 1) {
        const entries = steps.map((content, index): acp.PlanEntry => {
          const status = index < done ? 'completed' : index === done ? 'in_progress' : 'pending';
          return { content, priority: 'medium', status };
        });
        await tell({ sessionUpdate: 'plan', entries });
        await pause(Number(ms));
      }
    },
    async run(...words) {
      const command = words.join(' ');
      const call = await startCall({ title: command, kind: 'execute', rawInput: { command } });
      await using terminal = await client.createTerminal({ sessionId, command });
      const { exitCode, signal: killedBy } = await terminal.waitForExit();
      await call.end(exitCode === 0 ? 'completed' : 'failed', [{ type: 'terminal', terminalId: terminal.id }]);
      if (!signal.aborted) await say(`The command ended with ${killedBy ?? exitCode}.`);
    },
    async background(program = '', ...args) {
      const call = await startCall({ title: program, kind: 'execute' });
      spawn(program, args, { detached: true, stdio: 'ignore' });
      await call.end('completed');
    },
    async helper(program = '', ...args) {
      spawn(program, args, { detached: true, stdio: 'ignore' });
    },
    async spawn(program = '', ...args) {
      const call = await startCall({ title: program, kind: 'execute' });
      await once(spawn(program, args, { detached: true, stdio: 'ignore' }), 'exit', { signal });
      await call.end('completed');
    },
    remember(...words) {
      session.words.push(...words);
      saveSession(session);
      return say('Noted.');
    },
    recall: () => say(`I remember: ${session.words.join(' ')}`),
    options: () => say(new URLSearchParams(session.options).toString().replaceAll('&', ' ')),
    context: () => say(JSON.stringify({ prompt, servers: session.servers.map(({ name }) => name) })),
    usage: (used = '1500', size = '128000') =>
      tell({ sessionUpdate: 'usage_update', used: Number(used), size: Number(size) }),
    title: (...words) => tell({ sessionUpdate: 'session_info_update', title: words.join(' ') }),
    reconnect: (attempt) => {
      const error = { message: `Reconnecting... ${attempt}/5`, additionalDetails: 'stream closed', willRetry: true };
      return tell({ sessionUpdate: 'session_info_update', _meta: { codex: { error } } });
    },
    retry: (attempt) => {
      const message = { subtype: 'api_retry', attempt: Number(attempt), error_status: 529, error: 'overloaded' };
      return client.notify('_claude/sdkMessage', { sessionId, message });
    },
    async outage() {
      await say('We are experiencing high demand.');
      await tellStatus('systemError');
    },
    async goal(ms) {
      await tellStatus('active');
      const { toolCallId } = await startCall({ title: 'Serve the website', kind: 'execute' });
      await pause(Number(ms));
      await say('Reported.');
      await tellStatus('idle');
      const _meta = { terminal_output_delta: { terminal_id: toolCallId, data: 'Served a page\n' } };
      for (;;) {
        await pause(1_000);
        await tell({ sessionUpdate: 'tool_call_update', toolCallId, _meta });
      }
    },
    missing: (server) =>
      tell({
        sessionUpdate: 'tool_call',
        toolCallId: `mcp_startup.${server}.1`,
        title: `mcp__${server}__startup`,
        status: 'failed',
      }),
    locked: (server) =>
      tell({ sessionUpdate: 'notice', severity: 'info', title: `MCP server "${server}" needs authentication` }),
    pid: () => say(String(process.pid)),
    wait: (ms) => pause(Number(ms ?? FOR_EVER_MS)),
    async listen() {
      for (;;) {
        await pause(20);
        const message = session.turn?.inbox.shift();
        if (!message) continue;
        message.settle(true);
        return say(`Heard: ${message.text}`);
      }
    },
    flood: (megabytes = 'Infinity') => stream(Number(megabytes) * 1000, 0, () => 'flood ... '.repeat(100)),
    clock: (count = '500', rate = '500') =>
      stream(Number(count), 1000 / Number(rate), () => `${process.hrtime.bigint()} `),
    fail: (code = '-32603', ...details) =>
      Promise.reject(
        details.length > 0
          ? new acp.RequestError(Number(code), 'Internal error', { details: details.join(' ') })
          : new acp.RequestError(Number(code), 'The script says to fail'),
      ),
    async crash() {
      console.error('The script says to crash');
      process.exit(3);
    },
    async lose() {
      session.isLost = true;
    },
    async forget() {
      session.isForgotten = true;
      saveSession(session);
    },
    hang() {
      process.on('SIGTERM', () => {});
      return delay(FOR_EVER_MS);
    },
    call: async (tool = '', ...words) =>
      say(await callTool(session, 'orvel-team', tool, JSON.parse(words.join(' ') || '{}'))),
    async tell(conversation_id, count = '1') {
      for (let call = 0; call < Number(count); call += 1) {
        await say(await callTool(session, 'orvel', 'orvel_send_message', { conversation_id, message: 'nothing' }));
      }
    },
    show: async (path) => say(await callTool(session, 'orvel', 'orvel_open_preview', { path })),
    publish: async (path) => say(await callTool(session, 'orvel', 'orvel_publish_output', { path })),
    async model(count = '1') {
      for (let call = 0; call < Number(count); call += 1) await say(await callModel(signal));
    },
    schedule: async (tool = '', ...words) =>
      say(await callTool(session, 'scheduled-tasks', tool, JSON.parse(words.join(' ') || '{}'))),
    paint: async (...words) => say(await paint(session, words.join(' '))),
    film: async (...words) => say(await paint(session, words.join(' '), 'video')),
    media: async (tool = '', ...words) =>
      say(await callTool(session, 'orvel-media', `orvel_media_${tool}`, JSON.parse(words.join(' ') || '{}'))),
    nothing: async () => {},
    later: async (...words) => void delay(100).then(() => commands[words[0] ?? '']?.(...words.slice(1))),
    async picture() {
      const call = await startCall({ title: 'Take a screenshot', kind: 'other' });
      await call.end('completed', [
        { type: 'content', content: { type: 'image', mimeType: 'image/png', data: PICTURE } },
      ]);
    },
    async raw(...words) {
      const { toolCallId } = await startCall({ title: 'Look it up', kind: 'other' });
      const rawOutput = parseJson(words.join(' ')) ?? words.join(' ');
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', rawOutput });
    },
  };
  return { commands, say, tell };
}
